/** `npm run walk`: random edits at scale, with real keys. What it takes stands in `packages/vorna/test/walks/run.ts`. */
import { join } from 'node:path'
import { ensureBrowser, installPackages, root } from './setup.mjs'

installPackages()
process.env.FOLIVANE_BROWSER ||= ensureBrowser()
const { runnerImport } = await import('vite')
const path = join(root, 'packages/vorna/test/walks/run.ts')
const { module } = await runnerImport(path, { root, configFile: false, logLevel: 'error' })
await module.run(process.argv.slice(2))
process.exit(0)
