/*
 * Drives real windows on a virtual display and compares what the runtime reports with what the X
 * server, the browser's list of targets and the page itself say. The tests share one runtime and
 * one window, `win`, and run in order: each leaves that window open and without company for the
 * next, and the last one destroys it. The browser is started through a small script that also
 * plays the user's own browser, and notes the links it is given in the file `shown`. Tests that
 * need `xprop` or `xdotool` are skipped where these are not installed.
 */
import { spawn } from 'node:child_process'
import { once as heard } from 'node:events'
import { existsSync, readFileSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { afterAll, beforeAll, describe, expect, test } from 'vitest'
import { findBrowser, type Win } from '../src'
import { findProgram, run } from '../src/programs'
import { asPage, clickDrawn, drawnText, evaluate, waitFor } from '../src/testing'
import { hasVirtualDisplay, startDisplay } from './display'
import { listen, loaded, makeFolder, once, type Started, start } from './harness'

describe.skipIf(!hasVirtualDisplay)('visible windows', () => {
  let started: Started
  let endDisplay: () => Promise<void>
  let win: Win
  const bounds = { x: 100, y: 80, width: 640, height: 480 }

  const folder = makeFolder()
  const [program, shown] = [join(folder, 'browser'), join(folder, 'shown')]

  beforeAll(async () => {
    // The display has to stand before the browser starts, as its windows are not headless here.
    endDisplay = await startDisplay()
    // Without a profile it is the user's own browser, which only notes what it is to show.
    const script = `case "$1" in http*) echo "$1" >> '${shown}';; *) exec '${findBrowser()}' "$@";; esac`
    writeFileSync(program, `#!/bin/sh\n${script}\n`, { mode: 0o755 })
    started = await start({ headless: false, firstWindow: bounds, browser: program })
    win = await started.open(bounds)
  })

  afterAll(async () => {
    // The browser ends before the display it draws on. The question marks matter when `beforeAll`
    // failed halfway and one of the two was never set.
    await started?.end()
    await endDisplay?.()
  })

  test('each window has its place, its state and the focus in turn', async () => {
    await expect.poll(() => win.getBounds()).toEqual(bounds)
    // Out of full screen and out of the task bar a window comes back as it was.
    const steps = [
      ['maximized', 'maximized'],
      ['fullscreen', 'fullscreen'],
      ['normal', 'maximized'],
      ['minimized', 'minimized'],
      ['normal', 'maximized'],
      ['normal', 'normal'],
    ] as const
    // What is asked and what comes out differ on purpose: `normal` after full screen or after the
    // task bar leads back to `maximized`, and only a further `normal` gives the plain window.
    for (const [asked, state] of steps) {
      await win.setState(asked)
      await waitFor(async () => (await win.getBounds()) && win.state === state)
    }
    const second = await started.open({ x: 400, y: 200, width: 500, height: 300 })
    await waitFor(() => second.isFocused && !win.isFocused)
    // Listening begins once the second window has the focus, so a focus that jumps to and fro
    // would add entries to the single `focus` expected.
    const events = listen(win, 'focus', 'blur')
    await win.focus()
    await waitFor(() => win.isFocused && !second.isFocused)
    expect(events).toEqual(['focus'])
    expect(started.runtime.focusedWindow).toBe(win)
    // Later tests count the browser's targets and expect this window to be gone.
    await second.destroy()
  })

  test.skipIf(!findProgram('xprop'))('a window stays on top for as long as it is asked to', async () => {
    // Asks the X server for the window's state, so the test does not rest on the runtime's own
    // word.
    const states = async () =>
      (await run('xprop', ['-id', String(await asPage(win).systemId()), '_NET_WM_STATE'])).output
    expect(await win.setAlwaysOnTop(true)).toBe(true)
    await waitFor(async () => (await states()).includes('_ABOVE'))
    expect(await win.setAlwaysOnTop(false)).toBe(true)
    await waitFor(async () => !(await states()).includes('_ABOVE'))
  })

  test('a window that another program asks of the browser is closed at once', async () => {
    // A browser started with a profile already in use passes its command line to the running one
    // and ends, which is why its exit can be awaited here.
    const foreign = spawn(
      findBrowser(),
      [`--user-data-dir=${join(started.userData, 'browser')}`, '--no-sandbox', '--app=file:///etc/hostname'],
      { stdio: 'ignore' },
    )
    await heard(foreign, 'exit')
    const { browser } = asPage(win).session
    await waitFor(async () => (await browser.send('Target.getTargets')).targetInfos.length === 1)
  })

  test('a link that macOS hands to the browser of that name which runs, ours, is shown in the user’s own', async () => {
    const { platform } = process
    Object.defineProperty(process, 'platform', { value: 'darwin' })
    try {
      const profile = `--user-data-dir=${join(started.userData, 'browser')}`
      // The profile comes first, so the script starts the real browser, which hands the link to
      // the running one. When the link is then passed on with the address as first argument, the
      // same script writes it down.
      const sent = spawn(program, [profile, '--no-sandbox', 'https://example.org/a?b'], { stdio: 'ignore' })
      await heard(sent, 'exit')
      await waitFor(() => existsSync(shown))
    } finally {
      // The platform belongs to the whole test process, so it is put back even when the wait
      // fails.
      Object.defineProperty(process, 'platform', { value: platform })
    }
    // One line means that the link was shown once, with its query intact.
    expect(readFileSync(shown, 'utf8')).toBe('https://example.org/a?b\n')
    const { browser } = asPage(win).session
    await waitFor(async () => (await browser.send('Target.getTargets')).targetInfos.length === 1)
  })

  test.skipIf(!findProgram('xdotool'))('Alt+F4 asks the application', async () => {
    await win.focus()
    // Keys go to whatever has the focus, so both the window and its document must have it before
    // one is pressed.
    await waitFor(async () => win.isFocused && (await evaluate(win, 'document.hasFocus()')))
    const asked = listen(win, 'close-request', 'closed', 'blur')
    await run('xdotool', ['key', 'alt+F4'])
    await waitFor(() => asked.length)
    // Leaves time for a `closed` or `blur` that would follow the request; the window has to stay
    // open until the application decides.
    await new Promise((resolve) => setTimeout(resolve, 200))
    expect(asked).toEqual(['close-request'])
  })

  test.skipIf(!findProgram('xdotool'))('Control and the wheel ask the application, also of a busy page', async () => {
    await win.focus()
    await waitFor(async () => win.isFocused && (await evaluate(win, 'document.hasFocus()')))
    const asked = listen(win, 'zoom-gesture')
    const ratio = await evaluate(win, 'devicePixelRatio')
    // `void` lets the call return at once, and the timer then blocks the page for half a second
    // while the wheel turns.
    await evaluate(win, 'void setTimeout(() => { for (const end = Date.now() + 500; Date.now() < end; ); })')
    // Button 4 is the wheel turned upwards in X11. The point 400, 300 lies within the window,
    // which spans 100 to 740 across and 80 to 560 down.
    await run('xdotool', ['mousemove', '400', '300', 'keydown', 'ctrl', 'click', '4', 'keyup', 'ctrl'])
    await waitFor(() => asked.length)
    await new Promise((resolve) => setTimeout(resolve, 200))
    expect(asked).toEqual(['zoom-gesture in'])
    // An unchanged ratio shows that the browser did not zoom by itself as well.
    expect(await evaluate(win, 'devicePixelRatio')).toBe(ratio)
  })

  test('after a crash the window shows the message, takes the keyboard and loads again', async () => {
    // Listening starts before the crash is caused, or the event could be missed.
    const crashed = once(win, 'crashed')
    asPage(win)
      .session.send('Page.crash')
      .catch(() => undefined)
    await crashed
    const box = { type: 'warning' as const, message: 'It has crashed', buttons: ['Close', 'Reload'] }
    const answer = started.runtime.dialog.message(win, box)
    await waitFor(async () => (await drawnText(win)).includes(box.message))
    await waitFor(() => evaluate(win, 'document.hasFocus()'))
    // Return presses `Close`, the first button, just as the click does, so the answer is 0 either
    // way and the reload below is the test's own.
    if (findProgram('xdotool')) await run('xdotool', ['key', 'Return'])
    else await clickDrawn(win, 'Close')
    expect(await answer).toMatchObject({ response: 0 })
    // Set up before the reload, so that a fast load is not missed.
    const ready = loaded(win)
    await win.reload()
    await ready
    expect(await evaluate(win, 'document.title')).toBe('Fixture')
    // Nothing lies behind the page that the "back" button of a mouse could lead to.
    const asked = listen(win, 'close-request', 'ready')
    await evaluate(win, 'history.back()')
    await new Promise((resolve) => setTimeout(resolve, 300))
    expect(asked).toEqual([])
  })

  test('a message without a window gets one of its own, which is none of the application', async () => {
    const { browser } = asPage(win).session
    const count = async () => (await browser.send('Target.getTargets')).targetInfos.length
    const answer = started.runtime.dialog.message(null, { type: 'info', message: 'Done', buttons: ['OK'] })
    // The window of the test and that of the message make two targets, yet the runtime goes on
    // listing just the first.
    await waitFor(async () => (await count()) === 2)
    expect(started.runtime.windows).toEqual([win])
    const other = (await browser.send('Target.getTargets')).targetInfos.find(
      ({ targetId }) => targetId !== asPage(win).targetId,
    )!
    // Closing the message's window without a click must still settle the answer; otherwise the
    // caller would wait for ever.
    await browser.send('Target.closeTarget', { targetId: other.targetId })
    expect(await answer).toMatchObject({ response: 0 })
  })

  test('after its last window the browser ends, and the next window starts it again', async () => {
    const closed = once(started.runtime, 'all-closed')
    await win.destroy()
    await closed
    // The first round opens a window at once, when the old browser may still be ending; the second
    // waits a second and a half after the last window has gone.
    for (const wait of [0, 1500]) {
      await new Promise((resolve) => setTimeout(resolve, wait))
      win = await started.open()
      expect(await evaluate(win, 'document.title')).toBe('Fixture')
      await win.destroy()
    }
  })
})
