/**
 * Makes a fresh clone ready: packages, build, browser. Plain Node without dependencies, because it runs
 * before anything is installed. Each step does nothing when nothing has changed, so that the second
 * start is quick and needs no network.
 */
import { spawnSync } from 'node:child_process'
import { createHash } from 'node:crypto'
import { existsSync, readdirSync, readFileSync, rmSync, statSync, writeFileSync } from 'node:fs'
import { delimiter, join } from 'node:path'
import { fileURLToPath } from 'node:url'
import { findInstalled } from '../packages/runtime/src/browsers.mjs'

// Older versions of Node.js, too, must come as far as the sentence that refuses them.
export const root = fileURLToPath(new URL('..', import.meta.url))

const isRoot = process.getuid?.() === 0

export function fail(message) {
  console.error(message)
  process.exit(1)
}

const [major = 0, minor = 0] = process.versions.node.split('.').map(Number)
if (major < 20 || (major === 20 && minor < 19))
  fail(`Folivane needs Node.js 20.19 or later; this is ${process.version}.`)

/** Runs npm in the repository; ends this process when it fails. */
export function npm(...args) {
  // On Windows it is a script, which only a shell starts. No argument holds a blank.
  const [command, ...rest] = process.platform === 'win32' ? [['npm', ...args].join(' ')] : ['npm', ...args]
  const result = spawnSync(command, rest, { cwd: root, stdio: 'inherit', shell: rest.length === 0 })
  if (result.error) fail(`Could not run npm: ${result.error.message}`)
  if (result.status !== 0) process.exit(result.status ?? 1)
}

function readStamp(file) {
  try {
    return readFileSync(file, 'utf8')
  } catch {
    return ''
  }
}

const lockFile = join(root, '.setup-lock')

function isRunning(pid) {
  try {
    process.kill(pid, 0)
    return true
  } catch (error) {
    return error.code === 'EPERM'
  }
}

/** A start and a test run at the same time must not install or build over each other: the later one waits. */
function inTurn(work) {
  const clock = new Int32Array(new SharedArrayBuffer(4))
  for (let waited = 0; ; waited++) {
    try {
      writeFileSync(lockFile, `${process.pid}`, { flag: 'wx' })
      break
    } catch (error) {
      if (error.code !== 'EEXIST') throw error
    }
    const owner = Number(readStamp(lockFile))
    if (owner > 0 && !isRunning(owner)) rmSync(lockFile, { force: true })
    else if (waited === 0) console.log('Waiting for another run that prepares the application …')
    Atomics.wait(clock, 0, 0, 200)
  }
  const free = () => rmSync(lockFile, { force: true })
  process.once('exit', free)
  try {
    work()
  } finally {
    process.off('exit', free)
    free()
  }
}

/** True when packages were installed: the first run, or a changed lock file. */
export function installPackages() {
  const stampFile = join(root, 'node_modules/.folivane-packages')
  const stamp = createHash('sha256')
    .update(readFileSync(join(root, 'package-lock.json')))
    .update(`${process.platform}-${process.arch}-${major}`)
    .digest('hex')
  if (readStamp(stampFile) === stamp) return false
  inTurn(() => {
    if (readStamp(stampFile) === stamp) return
    console.log('Installing packages …')
    npm('ci', '--no-audit', '--no-fund', '--loglevel=error')
    writeFileSync(stampFile, stamp)
  })
  return true
}

/** Changes when a file below one of the paths does. */
function fingerprint(paths) {
  const hash = createHash('sha256')
  const visit = (path) => {
    const stat = statSync(path)
    if (stat.isDirectory()) {
      for (const name of readdirSync(path).sort())
        if (name !== 'dist' && name !== 'node_modules') visit(join(path, name))
    } else hash.update(`${path}\0${stat.size}\0${stat.mtimeMs}\n`)
  }
  for (const path of paths) visit(join(root, path))
  return hash.digest('hex')
}

const parts = [
  {
    name: 'the application',
    script: 'build:main',
    output: 'packages/desktop/dist/main/index.cjs',
    sources: ['packages/runtime', 'packages/desktop', 'scripts', 'package-lock.json'],
  },
  {
    name: 'the pages',
    script: 'build:pages',
    output: 'packages/desktop/dist/renderer/index.html',
    sources: ['packages/vorna', 'packages/desktop', 'package-lock.json'],
  },
]

export function build() {
  // Vite asks for file extensions in its own config files, which a later loader will want.
  process.env.VITE_CONFIG_NATIVE_IGNORE_WARNING = 'true'
  for (const { name, script, output, sources } of parts) {
    const stampFile = join(root, `packages/desktop/dist/.${script.replace(':', '-')}`)
    const stamp = fingerprint(sources)
    const isBuilt = () => existsSync(join(root, output)) && readStamp(stampFile) === stamp
    if (isBuilt()) continue
    inTurn(() => {
      if (isBuilt()) return
      console.log(`Building ${name} …`)
      npm('run', '--silent', script, '--', '--logLevel', 'error')
      writeFileSync(stampFile, stamp)
    })
  }
}

function onPath(command) {
  return (process.env.PATH ?? '')
    .split(delimiter)
    .map((folder) => join(folder, command))
    .find((file) => existsSync(file))
}

/** The package managers of the systems, and how some call what we may miss. */
const managers = [
  { command: 'apt-get', install: 'sudo apt-get install' },
  { command: 'dnf', install: 'sudo dnf install' },
  { command: 'pacman', install: 'sudo pacman -S' },
  { command: 'zypper', install: 'sudo zypper install' },
  { command: 'brew', install: 'brew install', names: { chromium: '--cask google-chrome' } },
  {
    command: 'winget.exe',
    install: 'winget install',
    names: { chromium: 'Google.Chrome', pandoc: 'JohnMacFarlane.Pandoc' },
  },
]
/** Where the system has it, its other manager may know no browser at all. */
const snap = { command: 'snap', install: 'sudo snap install' }

/** Installs packages of the system where that needs no question (root on Debian and Ubuntu); else says how. */
function installFromSystem(what, packages, { required }) {
  if (isRoot && onPath('apt-get')) {
    console.log(`Installing ${what} …`)
    const options = {
      stdio: ['ignore', 'ignore', 'inherit'],
      env: { ...process.env, DEBIAN_FRONTEND: 'noninteractive' },
    }
    spawnSync('apt-get', ['update'], options)
    const result = spawnSync('apt-get', ['install', '-y', '--no-install-recommends', ...packages], options)
    if (result.status === 0) return
  }
  const known = packages.includes('chromium') ? [snap, ...managers] : managers
  const manager = known.find(({ command }) => onPath(command))
  const names = packages.map((name) => manager?.names?.[name] ?? name)
  const message = manager
    ? `Folivane needs ${what}. Install it with:\n\n  ${manager.install} ${names.join(' ')}\n`
    : `Folivane needs ${what}. Install it, then start again.`
  if (required) fail(message)
  console.warn(message)
}

/** Any Chromium-family browser will do; `FOLIVANE_BROWSER` names one. */
export function ensureBrowser() {
  const found = process.env.FOLIVANE_BROWSER || findInstalled()
  if (found) return found
  installFromSystem('a Chromium-family browser (Chromium, Chrome or Edge)', ['chromium'], { required: true })
  return findInstalled() ?? fail('The browser was installed but cannot be found. Name its program in FOLIVANE_BROWSER.')
}

/** Tests that need a visible window draw it on a display of their own. */
export function ensureVirtualDisplay() {
  if (process.platform !== 'linux' || ['Xvfb', 'openbox', 'xdotool'].every(onPath)) return
  installFromSystem('a virtual display for the tests of visible windows', ['xvfb', 'openbox', 'xauth', 'xdotool'], {
    required: false,
  })
}

/** Only the formats that pandoc reads and writes need it: the application runs without. */
export function ensurePandoc() {
  if (!onPath('pandoc'))
    installFromSystem('pandoc to import and export other document formats', ['pandoc'], { required: false })
}
