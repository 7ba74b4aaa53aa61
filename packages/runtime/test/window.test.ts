/*
 * Drives real windows of one started application, partly through its own interface and partly
 * through the protocol session of the page behind a window. The application and its first window
 * are made once and shared, so each test has to leave that window alive, its page usable and
 * further windows destroyed: several tests assert that it is the only one left. Events are
 * gathered as names in arrays, and most checks compare such an array with what was allowed to
 * happen. Where a load or a crash is awaited, the waiting starts before the step that causes it.
 */
import { createServer } from 'node:http'
import type { AddressInfo } from 'node:net'
import { setTimeout as sleep } from 'node:timers/promises'
import { afterAll, beforeAll, expect, test } from 'vitest'
import type { Win } from '../src'
import { asPage, click, evaluate, waitFor } from '../src/testing'
import { listen, loaded, once, pageUrl, type Started, start } from './harness'

let started: Started
let win: Win

/**
 * Presses the close button until the application hears of it: the browser is deaf for a moment while it ends
 * its own question about the press before.
 */
async function askToClose(heard: string[]): Promise<void> {
  // Only what is heard after this point counts, since the same array runs on over several calls.
  const before = heard.length
  // At most 20 presses, each given two seconds; the first one that is heard ends the loop.
  for (let attempt = 0; attempt < 20 && heard.length === before; attempt++) {
    // Not awaited, and a failure is dropped: the sign of success is the event in the array, not
    // the answer to the command.
    asPage(win)
      .session.send('Page.close')
      .catch(() => undefined)
    // Running out of time is no failure yet, it only leads to the next press.
    await waitFor(() => heard.length > before, 2000).catch(() => undefined)
  }
  expect(heard.length).toBeGreaterThan(before)
}

beforeAll(async () => {
  started = await start()
  win = await started.open()
})

afterAll(() => started.end())

test('a close is held back and asked about each time, also after a reload', async () => {
  // A blur is listened for only to be ruled out: the exact comparison at the end would fail on
  // one.
  const heard = listen(win, 'close-request', 'closed', 'blur')
  await askToClose(heard)
  await askToClose(heard)
  // Subscribed before the reload starts, or a quick load could be over before anybody listens.
  const ready = loaded(win)
  await win.reload()
  await ready
  await askToClose(heard)
  const before = heard.length
  win.close()
  // Nothing is awaited since the close, so the request has to be heard within the call itself. If
  // the presses gave three entries, there must now be exactly four, with no other event among
  // them.
  expect(heard).toEqual(Array(before + 1).fill('close-request'))
  expect(await evaluate(win, 'document.title')).toBe('Fixture')
})

test('a page that moves within itself is still asked before it closes, and may reload', async () => {
  const heard = listen(win, 'close-request', 'closed')
  // A new hash moves within the same document, so no load follows that could set things up anew.
  await evaluate(win, `void (location.hash = '#/other')`)
  await askToClose(heard)
  const ready = loaded(win)
  await evaluate(win, 'void location.reload()')
  await ready
  // The number of presses varies, so only the kinds of event are compared; a single 'closed' would
  // show up here.
  expect([...new Set(heard)]).toEqual(['close-request'])
})

test('destroying does not ask, and the last window says so', async () => {
  const second = await started.open({ width: 500, height: 400 })
  // Polled, because the size may settle only after the window has been handed out.
  await expect.poll(() => second.getBounds()).toMatchObject({ width: 500, height: 400 })
  const heard = listen(second, 'close-request', 'closed')
  await second.destroy()
  // Destroying twice must neither fail nor report 'closed' again, and sending afterwards must not
  // throw.
  await second.destroy()
  second.send('log', 'to nobody')
  expect(heard).toEqual(['closed'])
  expect(started.runtime.windows).toEqual([win])
})

test('a page that crashed is reported, and loads again', async () => {
  const crashed = once(win, 'crashed')
  // The page dies of this command, so its answer is not waited for; the event is.
  asPage(win)
    .session.send('Page.crash')
    .catch(() => undefined)
  await crashed
  const ready = loaded(win)
  await win.reload()
  await ready
  // Shows that messages reach the page that was loaded anew, not only that it loaded.
  win.send('log', 'alive')
  await waitFor(() => evaluate(win, `log.flat().includes('alive')`))
})

test('new windows of a page are refused, and the page goes on', async () => {
  // The script copes with a null from window.open, so it gives a string either way and shows that
  // the page still answers.
  expect(await evaluate(win, `String(window.open('https://example.org/a')?.closed ?? true)`)).toBeDefined()
  await evaluate(
    win,
    `void document.body.appendChild(Object.assign(document.createElement('a'), {
      href: 'https://example.org/b', target: '_blank',
    })).click()`,
  )
  // The browser's own list is asked as well, since a target could exist there that the runtime
  // does not know of. It is polled because one may need a moment to go away.
  const { browser } = asPage(win).session
  await waitFor(async () => (await browser.send('Target.getTargets')).targetInfos.length === 1)
  expect(started.runtime.windows).toEqual([win])
})

test('a click on a link or a form loads nothing, whatever the button and the keys', async () => {
  const heard: string[] = []
  // Writes down the path of each request, so one link that loads after all can be told by its
  // name.
  const server = createServer(({ url = '' }, response) => {
    heard.push(url)
    response.end()
  })
  // Port 0 lets the system choose a free one, which is known only once the server listens.
  await new Promise<void>((done) => server.listen(0, '127.0.0.1', done))
  const address = `http://127.0.0.1:${(server.address() as AddressInfo).port}`
  await evaluate(
    win,
    `document.body.insertAdjacentHTML('afterbegin', \`<div id="leads"><a href="${address}/link">link</a>
      <form action="${address}/form"><button>form</button></form>
      <svg width="50" height="50"><a href="${address}/svg"><rect width="50" height="50" /></a></svg></div>\`)`,
  )
  // Twelve clicks: each of the three targets gets one with the middle button and three with the
  // usual one, plain, with Shift and with Control.
  for (const target of ['#leads a', '#leads button', '#leads rect']) {
    await click(win, target, { button: 'middle' })
    for (const modifiers of [[], ['Shift'], ['Control']]) await click(win, target, { modifiers })
  }
  // That nothing comes cannot be waited for, so a stray request gets half a second to arrive.
  await sleep(500)
  expect(heard).toEqual([])
  expect(started.runtime.windows).toEqual([win])
  // The page is shared with the tests that follow, so it gets its old content back.
  await evaluate(win, `document.querySelector('#leads').remove()`)
  server.close()
})

test('a window is never smaller than its minimum', async () => {
  const small = await started.open({ url: (id) => `${pageUrl}?id=${id}`, minWidth: 550, minHeight: 350 })
  expect(await evaluate(small, 'location.search')).toBe(`?id=${small.id}`)
  // Both sides are below the minimum, so 300 by 200 has to come out as 550 by 350.
  await small.setBounds({ width: 300, height: 200 })
  await expect.poll(() => small.getBounds()).toMatchObject({ width: 550, height: 350 })
  await small.destroy()
})

test('the page is printed without the menu bar', async () => {
  win.setMenu(started.runtime.buildMenu([{ label: 'A menu for nobody', submenu: [{ label: 'Item' }] }]))
  // The page has to have its menu bar before it prints, or the 0px below would prove nothing.
  await waitFor(() =>
    evaluate(win, `getComputedStyle(document.documentElement).getPropertyValue('--rt-menu-height') === '30px'`),
  )
  // The height is noted while printing is under way, because it is back at 30px once the command
  // returns.
  await evaluate(
    win,
    `void addEventListener('beforeprint', () => {
    window.printed = getComputedStyle(document.documentElement).getPropertyValue('--rt-menu-height')
  }, { once: true })`,
  )
  await asPage(win).session.send('Page.printToPDF')
  expect(await evaluate(win, 'window.printed')).toBe('0px')
  expect(await evaluate(win, `getComputedStyle(document.documentElement).getPropertyValue('--rt-menu-height')`)).toBe(
    '30px',
  )
})

/**
 * Stands for a lookup that finds nothing, for pages that need no resources.
 */
const none = async () => null

test('a page is printed beside the windows, on the paper that it names', async () => {
  const style = '<style>@page { size: 100mm 200mm } h1 { break-before: page }</style>'
  const pdf = await started.runtime.printPage(
    `<title>T</title>${style}text<h1 id="a">one</h1><a href="#a">to it</a>`,
    none,
  )
  // One character for each byte, so the binary parts of the PDF do no harm to the searches.
  const text = pdf.toString('latin1')
  expect(text).toMatch(/^%PDF-/)
  // PDF measures in points, 72 to the inch: 100 mm are 283.5 and 200 mm are 566.9, hence 28x by
  // 56x.
  expect(text).toMatch(/\/MediaBox \[0 0 28\d(?:\.\d+)? 56\d/)
  expect(text).toMatch(/\/Count 2\b/)
  expect(text).toContain('/Outlines')
})

test('a script fits a page to its paper before it is printed', async () => {
  // The text alone would fill one page; the second exists only if the script runs while the print
  // styles apply.
  const script = 'if (matchMedia("print").matches) document.body.innerHTML = "<p>one<p style=break-before:page>two"'
  const pdf = await started.runtime.printPage('text', none, { script })
  expect(pdf.toString('latin1')).toMatch(/\/Count 2\b/)
})

test('a page that is printed has its pictures from nobody but who asks for it', async () => {
  const heard: string[] = []
  const server = createServer(({ url = '' }, response) => {
    heard.push(url)
    response.end()
  })
  await new Promise<void>((done) => server.listen(0, '127.0.0.1', done))
  const address = `http://127.0.0.1:${(server.address() as AddressInfo).port}`
  const asked: string[] = []
  const find = async (url: string) => {
    asked.push(url)
    return url.endsWith('good')
      ? { data: Buffer.from('<svg xmlns="http://www.w3.org/2000/svg"/>'), type: 'image/svg+xml' }
      : null
  }
  const names = [`<img src="${address}/a">`, `<img src="${address}/good">`, '<img src="file:///dev/zero">']
  // None of these may even be asked for: their paths b, c and d are missing from the expected
  // list.
  const others = [
    `<iframe src="${address}/b"></iframe>`,
    `<video src="${address}/c"></video>`,
    `<link rel="icon" href="${address}/d">`,
  ]
  await started.runtime.printPage(`${[...names, ...others].join('')}<p style="background:url(${address}/e)">text`, find)
  // What could not be had is sometimes asked for twice.
  expect([...new Set(asked)].sort()).toEqual(['file:///dev/zero', `${address}/a`, `${address}/e`, `${address}/good`])
  // Even the picture that was found came from the lookup, not over the network.
  expect(heard).toEqual([])
  server.close()
})

test('whoever ends the application while it prints leaves no browser behind', async () => {
  const before = process.listeners('exit')
  // Long enough that printing is still going on when the listeners are called.
  const printing = started.runtime.printPage('<p>text</p>'.repeat(400_000), none)
  // Attached before the end is brought about, so that the rejection never goes unhandled.
  const ended = expect(printing).rejects.toThrow('has not printed')
  const added = () => process.listeners('exit').filter((listener) => !before.includes(listener))
  await waitFor(() => added().length > 0)
  // Calls what printing has added for the end of the process, without ending the process of the
  // tests.
  for (const end of added()) end(0)
  await ended
  expect(added()).toEqual([])
})

test('clipboard, screens and zoom', async () => {
  const { clipboard, screens } = { clipboard: started.runtime.clipboard, screens: await started.runtime.screens() }
  expect(screens[0]).toMatchObject({ isPrimary: true, bounds: { x: 0, y: 0 } })
  // Quotes, a line separator, a backtick and a replacement pattern: characters that get lost or
  // changed when a text is put into a script without care.
  await clipboard.writeText('line "one"\n\u2028 $& `')
  expect(await clipboard.readText()).toBe('line "one"\n\u2028 $& `')
  expect(await win.getZoom()).toBe(1)
})
