/*
 * Starts the application through its launcher and follows it to its end, in good order and by
 * force. The first group covers what it opens, prints and hands over to a running instance, and
 * how it copes with broken or misplaced files. The second types text that is not saved, ends a
 * process and looks for the text after the next start. Each test has its own folder with two
 * documents and a data folder, and starting again on the same data folder is what brings a state
 * back. The list of system processes serves to find the browser and to prove that nothing is left
 * running.
 */
import { execFileSync } from 'node:child_process'
import { mkdirSync, mkdtempSync, readdirSync, readFileSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { afterEach, beforeEach, describe, expect, it } from 'vitest'
import {
  type Application,
  endApplications,
  removeFolder,
  runLauncher,
  startApplication,
  storedStates,
} from './application'

let folder: string
const at = (name: string) => join(folder, name)

beforeEach(() => {
  folder = mkdtempSync(join(tmpdir(), 'folivane-start-'))
  mkdirSync(at('data'))
  // The file has Windows line ends. It is shown as '# Notes\nFirst', without them and without the
  // blank line, while the file itself must keep them.
  writeFileSync(at('notes.md'), '# Notes\r\n\r\nFirst\r\n')
  writeFileSync(at('other.md'), 'Other\n')
})
afterEach(async () => {
  await endApplications()
  await removeFolder(folder)
})

const shows = (application: Application, wanted: string, windowId?: number) =>
  application.until(async () => (await application.shownText(windowId)) === wanted)
/**
 * Finds the processes that were given the browser folder of this data folder as the value of an
 * option. The equals sign keeps out those that merely mention the path. Each line begins with the
 * process id.
 */
const processesOf = (userData: string) =>
  execFileSync('ps', ['-eo', 'pid=,args='])
    .toString()
    .split('\n')
    .filter((line) => line.includes(`=${userData}/browser`))

describe('the application', () => {
  it('opens a file in a window, and leaves nothing running when it ends', async () => {
    const application = await startApplication({ args: ['notes.md'], cwd: folder, userData: at('data') })
    await shows(application, '# Notes\nFirst')
    expect(await application.quit()).toMatchObject({ code: 0, stderr: '' })
    // Processes may need a moment to disappear after the main one has ended, so this is asked
    // repeatedly.
    await expect.poll(() => processesOf(at('data'))).toEqual([])
  })

  it('tells how to use it, and what it is', async () => {
    const help = await runLauncher({ args: ['--help'] })
    expect(help).toMatchObject({ code: 0, stderr: '' })
    expect(help.stdout).toMatch(/^Usage: Folivane \[commands\] \[path \.\.\.\]\n/)
    const version = await runLauncher({ args: ['--version'] })
    expect(version).toMatchObject({ code: 0, stderr: '' })
    expect(version.stdout).toMatch(/^Folivane: v[\d.]+\nNode\.js: [\d.]+\nRuntime: [\d.]+\n\w+: [\d.]+\nOS: .+\n$/)
  })

  it('does every key in its order that is pressed while a window is still loading', async () => {
    writeFileSync(at('data/preferences.json'), '{ "sideBarVisibility": false }')
    const application = await startApplication({ userData: at('data') })
    await application.until(() => application.evaluate('document.activeElement?.classList.contains("vn-editor")'))
    await application.press('Control+N')
    await application.until(async () => (await application.windows()).length === 2)
    const id = (await application.windows()).at(-1)?.id
    const typed = ['a', 'x', 'Backspace', 'b', 'Enter', 'c']
    const searched = ['Control+F', 'q', 'Escape']
    const asked = ['Control+Shift+P', 'd', 'u', 'ArrowDown', 'Escape']
    // No wait for the new window to load comes before this. 'x' is erased, so the first keys leave
    // 'ab', a new line and 'c'. The search swallows 'q' and the palette 'd' and 'u', and each
    // Escape gives the focus back to the text. With 'x' and 'y' that makes 'ab\ncxy', and a key
    // that is lost, early or late changes it.
    for (const key of [...typed, ...searched, 'x', ...asked, 'y']) await application.press(key, id)
    await shows(application, 'ab\ncxy', id)
    // The side bar loads when it is first asked for.
    await application.press('Control+Shift+F', id)
    // Typed at once, without waiting for the side bar. The letter has to end up in its field and
    // not in the document.
    await application.type('z', id)
    await application.until(() => application.evaluate('document.activeElement.value === "z"', id))
    expect(await application.shownText(id)).toBe('ab\ncxy')
  })

  it('types into no document what was typed before there was one', async () => {
    const userData = at('data')
    mkdirSync(at('empty'))
    const application = await startApplication({ args: [at('empty')], userData })
    await application.until(() => application.evaluate('document.querySelector(".recent-files-projects") !== null'))
    // There is no document for this letter. If it were kept for later, it would turn up in the one
    // that is opened next, whose text is therefore compared as a whole.
    await application.press('j')
    await runLauncher({ args: [at('notes.md')], userData })
    await shows(application, '# Notes\nFirst')
  })

  it('takes over what a second launch was given', async () => {
    const userData = at('data')
    const application = await startApplication({ args: [at('notes.md')], userData })
    await shows(application, '# Notes\nFirst')
    // The path is relative, so it has to be understood from the folder of the second launch and
    // not from that of the running application.
    const second = await runLauncher({ args: ['other.md'], cwd: folder, userData })
    expect(second).toMatchObject({ code: 0, stdout: 'Another instance of Folivane is already running' })
    await shows(application, 'Other')
    expect(await application.windows()).toHaveLength(1)
    writeFileSync(at('third.md'), 'Third')
    // The same handover, but this time the file gets a window of its own.
    await runLauncher({ args: ['--new-window', 'third.md'], cwd: folder, userData })
    await application.until(async () => (await application.windows()).length === 2)
    const [, opened] = await application.windows()
    await shows(application, 'Third', opened?.id)
  })

  it('opens a folder, and an empty document for a path that leads nowhere', async () => {
    const inFolder = await startApplication({ args: [folder], userData: at('data') })
    // The folder is written to the preferences some time after the start, so the file is read
    // until it has it.
    await inFolder.until(
      async () => JSON.parse(readFileSync(at('data/preferences.json'), 'utf8')).lastOpenedFolder === folder,
    )
    const elsewhere = await startApplication({ args: ['nothing.md'], cwd: folder })
    await elsewhere.until(async () => elsewhere.evaluate('document.querySelector(".vn-content") !== null'))
    expect(await elsewhere.shownText()).toBe('')
    // An empty document is only shown. No file may be created for it.
    expect(readdirSync(folder)).not.toContain('nothing.md')
  })

  it('says what is missing where no browser is', async () => {
    // The path leads to nothing, and the message has to name it so that the reader knows what was
    // looked for.
    const exit = await runLauncher({ userData: at('data'), env: { FOLIVANE_BROWSER: at('nothing') } })
    expect(exit.code).toBe(1)
    expect(exit.stderr).toContain(at('nothing'))
  })

  it('starts with broken preferences, says so, and keeps them beside', async () => {
    // JSON allows no comment, and the text breaks off within a string. The copy that is kept must
    // have it unchanged to the last character.
    const broken = '{ "fontSize": 400, // too much\n "zoo'
    writeFileSync(at('data/preferences.json'), broken)
    const application = await startApplication({ userData: at('data') })
    await application.until(() =>
      application.evaluate(`document.body.textContent.includes('preferences.json.damaged')`),
    )
    expect(readFileSync(at('data/preferences.json.damaged'), 'utf8')).toBe(broken)
  })

  it('starts with other things where its own files and folders belong', async () => {
    const pipes = ['dataCenter.json', 'recently-used-documents.json', 'window-state.json', 'custom-dictionary.txt']
    // Opening a named pipe to read waits until somebody writes to it, and nobody does here. A
    // start that simply reads these files would hang.
    for (const name of pipes) execFileSync('mkfifo', [at(`data/${name}`)])
    // Empty files stand where folders belong, and in the next line folders where a file and a
    // socket belong.
    for (const name of ['logs', 'editorStates', 'screenshot', 'browser']) writeFileSync(at(`data/${name}`), '')
    for (const name of ['preferences.json', 'instance.sock']) mkdirSync(at(`data/${name}`))
    const application = await startApplication({ args: ['notes.md'], cwd: folder, userData: at('data') })
    await shows(application, '# Notes\nFirst')
    // The dot after the name is what the notice about a copy kept beside has, and a mere mention
    // of the file does not.
    await application.until(() => application.evaluate(`document.body.textContent.includes('preferences.json.')`))
    expect((await application.quit()).code).toBe(0)
  })
})

describe('unsaved text', () => {
  const isShown = (application: Application) =>
    application.until(async () => /First\n*unsaved/.test(await application.shownText()))
  // Looks at the disk and not at the window, since only what is stored there survives a crash.
  const isStored = () => storedStates(at('data')).some((state) => state.includes('unsaved'))

  // Saving is switched off, so the typed word exists nowhere but in the stored state. The
  // application is returned only after the word has reached the disk, and a test may then end any
  // process at once.
  const startTyping = async (hasOwnGroup = false) => {
    writeFileSync(at('data/preferences.json'), '{ "autoSave": false }')
    const application = await startApplication({ args: [at('notes.md')], userData: at('data'), hasOwnGroup })
    await shows(application, '# Notes\nFirst')
    await application.press('Control+End')
    await application.type('unsaved')
    await application.until(async () => isStored())
    return application
  }

  it.each([
    ['the system asks the application to end', 'SIGTERM', false],
    ['somebody presses Ctrl+C in its terminal', 'SIGINT', true],
  ] as const)('is stored when %s', async (_, signal, hasOwnGroup) => {
    const application = await startTyping(hasOwnGroup)
    // Nothing waits for these words to be stored. Ending the application has to do it.
    await application.type(' to the last')
    expect(await application.kill(signal)).toMatchObject({ code: 0 })
    const next = await startApplication({ userData: at('data') })
    await next.until(async () => (await next.shownText()).includes('unsaved to the last'))
  })

  it('outlives the browser that shows it', async () => {
    const application = await startTyping()
    // The main process of the browser has the pipe option. Its helper processes are told apart by
    // their type option and left out.
    const browser = processesOf(at('data')).find(
      (line) => /--remote-debugging-pipe/.test(line) && !/--type=/.test(line),
    )
    // parseInt reads the id at the start of the line and stops at the space behind it. If no
    // process was found the result is NaN, and kill throws.
    process.kill(Number.parseInt(browser ?? '', 10), 'SIGKILL')
    // While the browser is gone the question for windows may fail, which counts as having none. An
    // id above 1 belongs to a window that was opened after the first.
    await application.until(async () => (await application.windows().catch(() => [])).some(({ id }) => id > 1))
    await isShown(application)
  })

  it('outlives the main process, which leaves nothing running', async () => {
    const application = await startTyping()
    await application.kill('SIGKILL')
    // SIGKILL leaves the main process no time to clean up, so the browser's processes have to end
    // without its help.
    await application.until(async () => processesOf(at('data')).length === 0)
    await isShown(await startApplication({ userData: at('data') }))
    // The unsaved text came back from the stored state. The document on the disk has not been
    // touched, and its line ends are as before.
    expect(readFileSync(at('notes.md'), 'utf8')).toBe('# Notes\r\n\r\nFirst\r\n')
  })

  it('comes back in the one window of its file when that is opened after a crash', async () => {
    const application = await startTyping()
    await application.kill('SIGKILL')
    // The file is both named here and part of the restored state. It must be shown once, with the
    // unsaved text.
    const next = await startApplication({ args: [at('notes.md')], userData: at('data') })
    await isShown(next)
    expect(await next.windows()).toHaveLength(1)
  })
})
