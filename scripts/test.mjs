/**
 * `npm test`: types, lint, and every test, on a fresh clone too. Arguments go to the test runner, and
 * with arguments only the tests run: `npm test -- packages/vorna`.
 */
import { spawnSync } from 'node:child_process'
import { mkdtempSync, readFileSync, rmSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { build, ensureBrowser, ensurePandoc, ensureVirtualDisplay, installPackages, npm, root } from './setup.mjs'

process.env.FOLIVANE_BROWSER ||= ensureBrowser()
if (installPackages()) ensurePandoc()
ensureVirtualDisplay()

const only = process.argv.slice(2)
if (only.length === 0) npm('run', '--silent', 'check')
build()

const folder = mkdtempSync(join(tmpdir(), 'folivane-test-'))
const report = join(folder, 'report.json')
const reporters = ['--reporter=default', '--reporter=json', `--outputFile.json=${report}`]
const runner = join(root, 'node_modules/vitest/vitest.mjs')
const result = spawnSync(process.execPath, [runner, 'run', ...reporters, ...only], { cwd: root, stdio: 'inherit' })
try {
  const { numPassedTests, numFailedTests, numPendingTests } = JSON.parse(readFileSync(report, 'utf8'))
  console.log(`${numPassedTests} passed, ${numFailedTests} failed, ${numPendingTests} skipped`)
} catch (error) {
  console.error(`The test runner left no report: ${error.message}`)
  process.exitCode = 1
}
rmSync(folder, { recursive: true, force: true })
process.exitCode ||= result.status ?? 1
