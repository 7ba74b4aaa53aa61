/** What outlives a process that dies, seen from outside: the layer runs in Node processes of its own. */
import { type ChildProcess, spawn } from 'node:child_process'
import { existsSync, readdirSync, readFileSync, rmSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { build } from 'vite'
import { afterAll, beforeAll, expect, test } from 'vitest'
import { inlineScript } from '../../../scripts/inlineScript'
import { waitFor } from '../src/testing'
import { fixture, makeFolder } from './harness'

/**
 * Holds the built layer, the scripts and the data folders of all tests, so one search for this
 * path finds every browser started here.
 */
const folder = makeFolder()
const children: ChildProcess[] = []

beforeAll(async () => {
  // With `noExternal` the dependencies go into the bundle too, since the scripts run from a
  // temporary folder where Node would find no `node_modules`.
  await build({
    configFile: false,
    logLevel: 'error',
    plugins: [inlineScript()],
    build: { ssr: join(import.meta.dirname, '../src/index.ts'), outDir: folder, minify: false },
    ssr: { noExternal: true },
  })
})

afterAll(async () => {
  for (const child of children) child.kill('SIGKILL')
  // Browsers may outlive the killed children for a moment and still write to their profiles, so
  // the folder is removed only after they are gone. The search reads `/proc`, hence Linux alone.
  if (process.platform === 'linux') await waitFor(() => processesOf(folder).length === 0, 30_000)
  rmSync(folder, { recursive: true, force: true, maxRetries: 5 })
})

/** Starts a script that has the layer as `runtime`, and gathers the lines that it prints. */
function run(script: string): { child: ChildProcess; lines: string[] } {
  // The number of children so far gives each script its own name, from `script-0.mjs` on. It must
  // lie beside `index.js` for the relative import to work.
  const file = join(folder, `script-${children.length}.mjs`)
  writeFileSync(file, `import { createRuntime } from './index.js'\nconst runtime = createRuntime()\n${script}`)
  const child = spawn(process.execPath, [file], { stdio: ['ignore', 'pipe', 'inherit'] })
  children.push(child)
  const lines: string[] = []
  // Text that ends in a line break leaves an empty last piece when split, which the filter drops:
  // `ready\n` gives just `ready`.
  child.stdout?.setEncoding('utf8').on('data', (text: string) => lines.push(...text.split('\n').filter(Boolean)))
  return { child, lines }
}

/**
 * Gives the text of a script, not a window. Each event prints a line, and `exit` adds the number
 * of windows still listed, so a test can read the order of events from `lines`.
 */
const openWindow = (userData: string) => `
await runtime.start({
  userData: '${userData}', appFolder: '${fixture}', bridgeScript: 'window.runtime = window.__runtime',
  boot: null, appName: 'Fixture', headless: true,
})
runtime.on('exit', () => console.log('exit', runtime.windows.length))
runtime.ipc.on('started', () => {})
const win = await runtime.openWindow({
  url: () => 'file://${fixture}/page.html', title: '', backgroundColor: '#fff', width: 600, height: 400,
})
win.on('ready', () => console.log('ready'))
win.on('closed', () => console.log('closed'))
`

/** Processes whose command line names the folder, or only the browser itself without its helpers. */
function processesOf(userData: string, isBrowser = false): number[] {
  return readdirSync('/proc')
    .filter((name) => /^\d+$/.test(name))
    .map(Number)
    .filter((pid) => {
      // A process can end between the listing and this read; it then counts as not there.
      try {
        const command = readFileSync(`/proc/${pid}/cmdline`, 'utf8')
        const isHelper = command.includes('--type=')
        // The slash after the folder keeps out another one whose name merely begins the same, and
        // lets a parent folder match all the profiles below it.
        return command.includes(`--user-data-dir=${userData}/`) && !(isBrowser && isHelper)
      } catch {
        return false
      }
    })
}

test.runIf(process.platform === 'linux').each(['SIGKILL', 'SIGTERM'] as const)(
  'a main process ended by %s leaves no browser and no lock',
  async (signal) => {
    const userData = join(folder, signal)
    const { child, lines } = run(openWindow(userData))
    await waitFor(() => lines.includes('ready'), 40_000)
    // Shows that the search does find the browser and its helpers; without this the wait for none
    // could succeed without proving anything.
    expect(processesOf(userData).length).toBeGreaterThan(1)
    child.kill(signal)
    await waitFor(() => processesOf(userData).length === 0)
    expect(existsSync(join(userData, 'browser/SingletonLock'))).toBe(false)
  },
)

test.runIf(process.platform === 'linux')(
  'a killed browser is told as such, never as windows that the user closed, and another can start',
  async () => {
    const userData = join(folder, 'killed')
    const { child, lines } = run(`${openWindow(userData)}
      runtime.on('exit', async () => {
        const again = await runtime.openWindow({
          url: () => 'file://${fixture}/page.html', title: '', backgroundColor: '#fff', width: 600, height: 400,
        })
        again.on('ready', async () => { console.log('again'); await runtime.quit(); console.log('quit') })
      })`)
    await waitFor(() => lines.includes('ready'), 40_000)
    // Only the browser process is hit; its helpers are left to end by themselves.
    for (const pid of processesOf(userData, true)) process.kill(pid, 'SIGKILL')
    await waitFor(() => lines.includes('quit'), 40_000)
    // The whole list is compared, so a `closed` anywhere would fail. `exit 0` comes before `again`
    // because the listener that prints it was added first and the windows were already gone from
    // the list.
    expect(lines).toEqual(['ready', 'exit 0', 'again', 'quit'])
    await waitFor(() => child.exitCode === 0)
  },
)

/**
 * The first starter is kept alive by its timer. The others have nothing left to do after handing
 * over, and end with code 0.
 */
const starter = (userData: string) => `
const isFirst = await runtime.lock('${userData}', (argv, cwd) => console.log('second ' + argv.at(-1) + ' ' + (cwd === process.cwd())))
console.log(isFirst ? 'first' : 'handed over')
if (isFirst) setInterval(() => {}, 1000)
`

test('of six starters one is first and hears of the others, also after a crash', async () => {
  const userData = join(folder, 'lock')
  // Both rounds use the same data folder, so the second meets whatever the killed first starter of
  // the round before left there.
  for (const round of ['fresh', 'after a crash']) {
    const starters = Array.from({ length: 6 }, () => run(starter(userData)))
    await waitFor(() => starters.every(({ lines }) => lines.length > 0), 40_000)
    const first = starters.filter(({ lines }) => lines.includes('first'))
    expect(first, round).toHaveLength(1)
    // Six lines are its own `first` and one `second` for each of the five others.
    await waitFor(() => first[0]!.lines.length === 6)
    expect(first[0]!.lines.filter((line) => /^second .*script-\d+\.mjs true$/.test(line))).toHaveLength(5)
    await waitFor(() => starters.every(({ child }) => child === first[0]!.child || child.exitCode === 0))
    first[0]!.child.kill('SIGKILL')
    // The next round must not begin while the old first one could still answer.
    await waitFor(() => first[0]!.child.signalCode)
  }
})
