/** Commands by real keys, in visible windows of a screen of their own. */
import { execFileSync } from 'node:child_process'
import { mkdtempSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { afterAll, beforeAll, describe, expect, test } from 'vitest'
import { COMMANDS, type CommandId, defaultKeys } from '../../packages/desktop/src/common/commands'
import { findProgram } from '../../packages/runtime/src/programs'
import { hasVirtualDisplay, startDisplay } from '../../packages/runtime/test/display'
import { type Application, endApplications, removeFolder, startApplication } from './application'

/** Names that the X server has for keys. */
const KEYSYMS: Record<string, string> = {
  Plus: 'plus',
  '-': 'minus',
  _: 'underscore',
  ',': 'comma',
  PageUp: 'Prior',
  PageDown: 'Next',
}
/**
 * xdotool joins its keys with a plus too, but wants the names of the X server: `Ctrl+,` becomes
 * `Ctrl+comma` and `Ctrl+Shift+W` becomes `Ctrl+Shift+w`. A capital would make xdotool press Shift
 * on its own account.
 */
const keysOf = (accelerator: string) =>
  accelerator
    .split('+')
    .map((part) => KEYSYMS[part] ?? (part.length === 1 ? part.toLowerCase() : part))
    .join('+')
const x = (...args: string[]) => execFileSync('xdotool', args, { encoding: 'utf8' }).trim()

const toldBy = (id: string) => COMMANDS[id as CommandId].tells ?? []

/** Never matches: with Shift the key makes another character. */
const UNREACHABLE = 'paragraph.paragraph'

const hasKeys = hasVirtualDisplay && findProgram('xdotool') !== null && findProgram('setxkbmap') !== null

describe.skipIf(!hasKeys)('each default key', () => {
  let endDisplay: () => Promise<void>
  let application: Application
  let folder: string
  /** Windows of the X server in the order of their opening. */
  const frames = () => x('search', '--onlyvisible', '--class', 'folivane').split('\n')

  beforeAll(async () => {
    endDisplay = await startDisplay()
    folder = mkdtempSync(join(tmpdir(), 'folivane-keys-'))
    writeFileSync(join(folder, 'notes.md'), 'one two\n')
    application = await startApplication({ args: [join(folder, 'notes.md')], env: { FOLIVANE_HEADLESS: '' } })
  })
  afterAll(async () => {
    await endApplications()
    await endDisplay()
    await removeFolder(folder)
  })

  // Returns when the keys are sent, not when they have worked, so whoever calls it waits for an
  // effect. One call sends all of them in order, 20 milliseconds apart.
  const press = (...accelerators: string[]) => void x('key', '--delay', '20', ...accelerators.map(keysOf))
  const heard = (windowId: number) => application.evaluate<unknown[][]>('heard', windowId)
  /** The page only notes what it is told, so that no command stands in the way of the next one. */
  const listen = (windowId: number) => {
    const channels = JSON.stringify([
      ...new Set(Object.keys(COMMANDS).flatMap((id) => toldBy(id).map(([channel]) => channel))),
    ])
    // The page's own listeners go for good, so a window that has listened no longer acts on these
    // channels; a test that needs them to work has to open a new one. The list starts empty with
    // each call.
    return application.evaluate(
      `window.heard = []
      for (const channel of ${channels}) {
        desktop.ipc.removeAllListeners(channel)
        desktop.ipc.on(channel, (_event, ...args) => heard.push([channel, ...args]))
      }`,
      windowId,
    )
  }
  // The identifier of the window with the focus, or 0 while none has it, as can happen just after
  // one closed.
  const inFront = async () => {
    for (const { id } of await application.windows())
      if (await application.evaluate('document.hasFocus()', id)) return id
    return 0
  }

  const IN_TEXT = 'document.hasFocus() && document.activeElement.matches("[contenteditable]")'
  const isReady = (windowId?: number) => application.until(() => application.evaluate(IN_TEXT, windowId))

  /** What a test begins with: the first window, and a second one where it needs that. */
  const haveWindows = async (count: 1 | 2) => {
    // At most one window is opened here, and Ctrl+N goes to whichever has the focus, so the text
    // must have it first. A window too many, left by an earlier test, fails at the count below.
    if ((await application.windows()).length < count) {
      await isReady()
      press('Ctrl+N')
      await application.until(async () => (await application.windows()).length === 2)
      await isReady((await application.windows())[1]?.id)
    }
    expect(await application.windows()).toHaveLength(count)
    return (await application.windows()).map(({ id }) => id) as [number, number]
  }

  test('reaches the page of the window in front, once, and no other', async () => {
    const [first, second] = await haveWindows(2)
    await listen(first)
    await listen(second)

    const bound = [...defaultKeys('linux')].filter(([id, keys]) => keys && id !== UNREACHABLE)
    // Commands that tell the page nothing are left out, since `heard` could not show them.
    const wanted = bound.filter(([id]) => toldBy(id).length > 0)
    const expected = wanted.flatMap(([id]) => toldBy(id))
    press(...wanted.map(([, keys]) => keys))
    // A wait that runs out is no failure yet: the comparison below then shows which messages are
    // missing or wrong.
    await application.until(async () => (await heard(second)).length >= expected.length).catch(() => {})
    expect(await heard(second)).toEqual(expected)
    expect(await heard(first)).toEqual([])
    expect([(await application.windows()).length, frames().length]).toEqual([2, 2])
  })
  test('is found on other keyboards, and typing with AltGr is none', async () => {
    const [, id] = await haveWindows(2)
    await listen(id)
    /** Keys by their place on the keyboard, or by name. */
    const typeOn = async (layout: string, ...keys: string[]) => {
      execFileSync('setxkbmap', [layout])
      x('key', '--delay', '20', ...keys)
    }
    // Key codes of the X server, named after the US keyboard. The layout decides what they mean:
    // place Y writes z on a German keyboard, so Ctrl with it is undo, and place Q writes a on a
    // French one, so Ctrl with it is selectAll.
    const [Q, E, S, Y, B, DIGIT1, DIGIT0, ALT_GR] = ['24', '26', '39', '29', '56', '10', '19', 'ISO_Level3_Shift']
    await typeOn('de', `ctrl+${Y}`, 'ctrl+KP_Add')
    await typeOn('fr', `ctrl+${Q}`, `ctrl+shift+${DIGIT1}`)
    await typeOn('fr', `ctrl+${DIGIT1}`, `ctrl+shift+${DIGIT0}`)
    await typeOn('ru', `ctrl+${S}`, `ctrl+${B}`)
    await typeOn('il', `ctrl+${S}`)
    // AltGr with Q and with E writes `@` and `€`, which must reach the text and no command; only
    // with Ctrl as well is the last one a command, the tenth message.
    await typeOn('de', `${ALT_GR}+${Q}`, `${ALT_GR}+${E}`, `${ALT_GR}+ctrl+${E}`)
    execFileSync('setxkbmap', ['us'])
    await application.until(async () => (await heard(id)).length >= 10)
    expect(await heard(id)).toEqual([
      ['ov::editor-edit-action', 'undo'],
      ['ov::editor-paragraph-action', { type: 'upgrade heading' }],
      ['ov::editor-edit-action', 'selectAll'],
      ['ov::switch-tab-by-index', 0],
      ['ov::switch-tab-by-index', 0],
      ['ov::editor-paragraph-action', { type: 'paragraph' }],
      ['ov::editor-ask-file-save'],
      ['ov::editor-format-action', { type: 'strong' }],
      ['ov::editor-ask-file-save'],
      ['ov::show-export-dialog', 'pdf'],
    ])
    await application.until(
      async () => (await application.evaluate('document.activeElement.innerText.trim()', id)) === '@€',
    )
    const F = '41'
    await typeOn('ru', `alt+${F}`)
    await application.until(async () => (await application.menuItems(id)).some(({ label }) => label === 'New Tab'))
    await typeOn('us', 'Escape')
  })

  test("is not the browser's own while a window opens", async () => {
    await haveWindows(2)
    const [before, shown] = [2, frames().length]
    press('Ctrl+N')
    // Only the frame is awaited, not its page, so that the next keys arrive while the window still
    // loads.
    await application.until(async () => frames().length > shown)
    // Taken by the browser, these would open or close something; the counts below allow for just
    // the one new window.
    press('Ctrl+T', 'Ctrl+W', 'Ctrl+T', 'Ctrl+W')
    await application.until(async () => (await application.windows()).length === before + 1)
    const { id } = (await application.windows()).at(-1)!
    await application.until(() => application.evaluate('document.readyState === "complete"', id))
    expect([(await application.windows()).length, frames().length]).toEqual([before + 1, shown + 1])
    await application.closeWindow(id)
    // The next test presses keys at once, so the focus must be back in a window first.
    await application.until(async () => (await application.windows()).length === before && (await inFront()) !== 0)
  })

  test('does its work in the window itself', async () => {
    const [first, second] = await haveWindows(2)
    press('Ctrl+Shift+W')
    await application.until(async () => (await application.windows()).length === 1 && (await inFront()) === first)
    const stateOf = async () => (await application.windows())[0]?.state
    for (const state of ['fullscreen', 'normal']) {
      press('F11')
      await application.until(async () => (await stateOf()) === state)
    }
    expect(second).toBeGreaterThan(first)
  })

  test('edits with the clipboard of the system', async () => {
    // One that is open in the other window would come forward there.
    writeFileSync(join(folder, 'others.md'), 'one two\n')
    await application.answerDialogs([join(folder, 'others.md')])
    await haveWindows(1)
    // The new second window still has its own listeners, which `listen` took from the first.
    const [, id] = await haveWindows(2)
    const text = () => application.evaluate<string>('document.activeElement.innerText.trim()', id)
    const shows = (wanted: string) => application.until(async () => (await text()) === wanted)
    press('Ctrl+E')
    // What is done before is no step that plain text can take back.
    await application.until(() => application.evaluate('document.activeElement.matches(".cm-content")', id))
    press('Ctrl+O')
    await shows('one two')
    // Selects `one` but not the space after it: once that is cut, ` two` is left and `text` trims
    // it to `two`. Two pastes in front of that space give `oneone two`.
    x('key', 'ctrl+Home', 'shift+ctrl+Right')
    press('Ctrl+X')
    await shows('two')
    press('Ctrl+V', 'Ctrl+V')
    await shows('oneone two')
    press('Ctrl+A', 'Ctrl+C')
    x('key', 'Delete')
    await shows('')
    press('Ctrl+Z')
    await shows('oneone two')
    // Each has done its work before the next key is read.
    press('Ctrl+A')
    // All is cut, then come `a`, the cut text with its line break, and `b`, hence `aoneone two`
    // and `b` on a new line. A paste that came late would put `b` before it.
    x('key', '--delay', '0', 'ctrl+x', 'a', 'ctrl+v', 'b')
    await shows('aoneone two\nb')
  })

  test('opens the preferences, where the browser has no keys either', async () => {
    await haveWindows(2)
    press('Ctrl+,')
    await application.until(async () => (await application.windows()).at(-1)?.type === 'settings')
    const { id } = (await application.windows()).at(-1)!
    await application.until(() =>
      application.evaluate('document.hasFocus() && document.readyState === "complete" && "desktop" in window', id),
    )
    await application.until(() => application.evaluate('document.querySelector("input:checked") !== null', id))
    // A reload would make a new window object without this mark, so Ctrl+R and F5 are seen to do
    // nothing.
    await application.evaluate('window.isSame = true', id)
    press('Ctrl+N', 'Ctrl+T', 'Ctrl+Shift+N', 'Ctrl+R', 'F5', 'Ctrl+P')
    // There is no effect to wait for when nothing should happen, so the keys get half a second to
    // do harm.
    await new Promise((resolve) => setTimeout(resolve, 500))
    expect(await application.evaluate('window.isSame', id)).toBe(true)
    expect([(await application.windows()).length, frames().length]).toEqual([3, 3])
    press('Ctrl+W')
    await application.until(async () => (await application.windows()).length === 2)
  })

  test('ends the application', async () => {
    await application.until(async () => application.evaluate(IN_TEXT, await inFront()))
    press('Ctrl+Q')
    // All tests share one application, so this must stay the last. Anything written to stderr
    // fails it as well as a bad exit code.
    expect(await application.exited).toMatchObject({ code: 0, stderr: '' })
  })
})
