/**
 * `npm run bench`: speed, measured side by side with something to compare it with, so that only the ratios count:
 * machines differ, and are busy. A name runs that part alone: `npm run bench -- typing`.
 */
import { existsSync } from 'node:fs'
import { join } from 'node:path'
import { build, ensureBrowser, installPackages, root } from './setup.mjs'

installPackages()
process.env.FOLIVANE_BROWSER ||= ensureBrowser()
build()

const parts = {
  markdown: 'packages/vorna/bench/markdown.ts',
  typing: 'packages/vorna/bench/typing.ts',
  shapes: 'packages/vorna/bench/shapes.ts',
  edits: 'packages/vorna/bench/edits.ts',
  pastes: 'packages/vorna/bench/pastes.ts',
  start: 'packages/desktop/bench/start.ts',
}
const { runnerImport } = await import('vite')
const wanted = process.argv.slice(2)
for (const [name, file] of Object.entries(parts)) {
  if (wanted.length > 0 && !wanted.includes(name)) continue
  const path = join(root, file)
  if (!existsSync(path)) throw new Error(`${file} is missing.`)
  const { module } = await runnerImport(path, { root, configFile: false, logLevel: 'error' })
  console.log(`\n${name}`)
  console.table(await module.run())
}
process.exit(0)
