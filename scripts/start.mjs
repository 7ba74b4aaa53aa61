/** `npm start -- FILE…`: makes everything ready, then starts the application on files or folders. */
import { spawn } from 'node:child_process'
import { join } from 'node:path'
import { hasDisplay, NO_DISPLAY } from '../packages/runtime/src/browsers.mjs'
import { build, ensureBrowser, ensurePandoc, fail, installPackages, root } from './setup.mjs'

const asksOnly = process.argv.slice(2).some((argument) => /^(?:--help|--version|-h|-v)$/.test(argument))
if (!asksOnly && !process.env.FOLIVANE_HEADLESS && !hasDisplay()) fail(NO_DISPLAY)

process.env.FOLIVANE_BROWSER ||= ensureBrowser()
if (installPackages()) ensurePandoc()
build()

// npm runs scripts in the package's folder; the paths given are relative to where the user stands.
const child = spawn(process.execPath, [join(root, 'bin/folivane'), ...process.argv.slice(2)], {
  stdio: 'inherit',
  cwd: process.env.INIT_CWD ?? process.cwd(),
})
process.on('SIGTERM', () => child.kill('SIGTERM'))
process.on('SIGINT', () => {
  // The terminal tells both, and a second signal would end the application before its pages are stored.
})
child.on('exit', (code, signal) => process.exit(code ?? (signal ? 1 : 0)))
