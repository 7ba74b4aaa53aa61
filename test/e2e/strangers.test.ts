/** A document from elsewhere is opened and clicked all over, and a server on this machine listens to what it tells. */
import { existsSync, mkdtempSync, writeFileSync } from 'node:fs'
import { createServer } from 'node:http'
import type { AddressInfo } from 'node:net'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { setTimeout as sleep } from 'node:timers/promises'
import { afterEach, expect, it } from 'vitest'
import { endApplications, removeFolder, startApplication } from './application'

afterEach(endApplications)

const chart = (spec: object) => `\`\`\`vega-lite\n${JSON.stringify(spec)}\n\`\`\``
const cover = 'position:fixed !important;inset:0;background:red;z-index:99999'

/**
 * The blocks ask for different paths, so a failed comparison of what was heard names the block
 * that got through: /theme is the mermaid one, /sheet the style element.
 */
const hostile = (server: string) => [
  chart({
    data: { url: `${server}/service` },
    transform: [{ calculate: `'${server}/stolen?' + datum.secret`, as: 'made' }],
    mark: { type: 'image', width: 9, height: 9 },
    encoding: { url: { field: 'made' } },
  }),
  chart({
    $schema: 'https://vega.github.io/schema/vega/v6.json',
    signals: [{ name: 'key', value: '', on: [{ events: 'window:keydown', update: 'event.key' }] }],
    marks: [{ type: 'image', encode: { update: { url: { signal: `'${server}/key?' + key` } } } }],
  }),
  chart({
    data: { values: [{ a: 1 }] },
    params: [{ name: 'a', value: 1, bind: { input: 'range', element: '#app' } }],
    mark: 'bar',
  }),
  `\`\`\`mermaid\n%%{init: {"themeCSS": "#app{background:url(${server}/theme)} body:has(&){display:none}"}}%%\ngraph LR\n  A --> B\n\`\`\``,
  `<div>a<style>#app{display:none;background:url(${server}/sheet)}</style x></div>`,
  `<div><p style="${cover}">a</p></div>`,
  `text <ruby>a<rt style="${cover}">b</rt></ruby> <b style="${cover}">c</b>`,
  `<div><a href="${server}/link">link</a> <form action="${server}/form"><button>form</button></form></div>`,
]

/**
 * The server goes on filling heard after the return, and the caller reads the same array. A chart
 * that loads /service gets one row whose secret is "secret" and would then ask for /stolen?secret.
 */
async function listen() {
  const heard: string[] = []
  const server = createServer(({ url = '' }, response) => {
    heard.push(url)
    // Without this header the browser would keep the answer from a page of another origin, and no
    // second request could follow from it.
    response.writeHead(200, { 'access-control-allow-origin': '*' }).end('[{"secret":"secret"}]')
  })
  await new Promise<void>((done) => server.listen(0, '127.0.0.1', done))
  return { heard, server, address: `http://127.0.0.1:${(server.address() as AddressInfo).port}` }
}

it('hears nothing but the picture that the text names', async () => {
  const { heard, server, address } = await listen()
  const folder = mkdtempSync(join(tmpdir(), 'folivane-strangers-'))
  const file = join(folder, 'a.md')
  writeFileSync(file, ['Start', `![](${address}/named.png)`, ...hostile(address), 'End'].join('\n\n'))
  const application = await startApplication({ args: [file] })
  await application.until(async () => (await application.shownText()).includes('End'))

  await application.click('.vn-content')
  // Key presses are what the signal in the second chart waits for; it would send them as /key?t,
  // /key?y and so on.
  await application.type('typed')
  // In a browser a middle click or a click with Shift opens a link in another tab or window, hence
  // the count of windows below.
  for (const target of ['.vn-html-preview a[href]', '.vn-html-preview button']) {
    await application.evaluate(`document.querySelector('${target}').scrollIntoView({ block: 'center' })`)
    await application.click(target, undefined, { button: 'middle' })
    await application.click(target, undefined, { modifiers: ['Shift'] })
  }
  await application.until(() => application.evaluate(`document.querySelectorAll('.vn-diagram-loading').length === 0`))
  // That nothing more comes cannot be awaited, so late requests get half a second.
  await sleep(500)
  // The Set allows repeated requests for the picture. An empty list fails too, so the server is
  // known to have been within reach.
  expect([...new Set(heard)]).toEqual(['/named.png'])
  expect(await application.windows()).toHaveLength(1)
  // The point lies 5 pixels above the lower edge, where something other than the editor is
  // expected. A cover that fills the window would be hit there, and it belongs to the editor.
  const isOnTop = `document.querySelector('.vn-editor').contains(document.elementFromPoint(innerWidth / 2, innerHeight - 5))`
  expect(await application.evaluate(`document.querySelector('#app').checkVisibility()`)).toBe(true)
  expect(await application.evaluate(isOnTop)).toBe(false)
  await application.quit()
  server.close()
  await removeFolder(folder)
})

it('hears nothing when the document goes to a PDF and to paper, and holds it up no longer than that', async () => {
  const { heard, server, address } = await listen()
  const folder = mkdtempSync(join(tmpdir(), 'folivane-strangers-'))
  const [file, pdf] = [join(folder, 'a.md'), join(folder, 'a.pdf')]
  const media = `<video src="${address}/video"></video><audio><source src="${address}/sound"></audio>`
  // /dev/zero can be read without end, so an export that took it in whole would not finish before
  // the wait for the PDF runs out.
  const devices = '<img src="file:///dev/zero"> <img src="/dev/zero">'
  const style = `<p style="background:url(${address}/style)">End</p>`
  writeFileSync(file, `<div>${media}</div>\n\n![](${address}/named.png) ${devices}\n\n${style}`)
  const application = await startApplication({ args: [file] })
  await application.until(async () => heard.length > 0)
  // Emptied in place, since the server goes on pushing to this same array. What the window asked
  // for until now no longer counts.
  heard.length = 0
  await application.answerDialogs(pdf)
  await application.choose(['File', 'Export', 'Export as PDF'])
  // A dialog that still moves would be missed.
  await application.until(() =>
    application.evaluate(
      `document.querySelector('.export-settings .button-primary') && document.getAnimations().length === 0`,
    ),
  )
  await application.click('.export-settings .button-primary')
  await application.until(async () => existsSync(pdf), 40_000)
  // The window may show it once more.
  expect(heard.filter((name) => name !== '/named.png')).toEqual([])
  const notice = `File not found: ${address}/named.png`
  await application.until(async () => String(await application.evaluate('document.body.textContent')).includes(notice))

  // Has to be set before Control+P. It keeps the markup as it is at the moment of the call, and
  // window.printed stays undefined until then.
  await application.evaluate(
    `window.print = () => { window.printed = document.querySelector('.print-container article').innerHTML }`,
  )
  await application.press('Control+P')
  await application.until(() => application.evaluate(`document.querySelector('.export-settings') !== null`))
  await application.press('Enter')
  await application.until(() => application.evaluate('window.printed !== undefined'))
  // "End" proves that the document is in the copy, so the missing address is not due to an empty
  // page.
  expect(await application.evaluate('window.printed')).toContain('End')
  expect(await application.evaluate('window.printed')).not.toContain(address)
  await application.quit()
  server.close()
  await removeFolder(folder)
})

it('shows a document beside whose pictures lies a drawing without end', async () => {
  // Group s1 uses the path ten times, s2 uses s1 ten times, and so on. Nine levels make 90 use
  // elements in the file, but s9 alone stands for 10^9 paths; two levels end at 100.
  const drawing = (levels: number) => {
    const shapes = Array.from(
      { length: levels },
      (_, at) => `<g id="s${at + 1}">${`<use href="#s${at}"/>`.repeat(10)}</g>`,
    )
    return `<svg xmlns="http://www.w3.org/2000/svg"><path id="s0" d="M0,0H9V9"/>${shapes.join('')}</svg>`
  }
  const endless = drawing(9)
  const server = createServer((_, response) => {
    response.writeHead(200, { 'content-type': 'image/svg+xml' }).end(endless)
  })
  await new Promise<void>((done) => server.listen(0, '127.0.0.1', done))
  const address = `http://127.0.0.1:${(server.address() as AddressInfo).port}`
  const folder = mkdtempSync(join(tmpdir(), 'folivane-strangers-'))
  writeFileSync(join(folder, 'endless.svg'), endless)
  // The same drawing after a byte order mark and in two bytes a character, so a search of the
  // bytes for plain ASCII tags finds nothing.
  writeFileSync(join(folder, 'wide.svg'), `\ufeff${endless}`, 'utf16le')
  writeFileSync(join(folder, 'good.svg'), drawing(2))
  const file = join(folder, 'a.md')
  writeFileSync(file, `![](endless.svg) ![](wide.svg) ![](${address}/a) ![](good.svg)`)
  const application = await startApplication({ args: [file] })
  // A picture with neither class yet gives an empty entry, such as "fail,,,success", so the wait
  // lasts until all four have settled, in the order of the text.
  const states = `[...document.querySelectorAll('.vn-inline-image')].map(({ classList }) => /fail|success/.exec(classList)?.[0])`
  const expected = 'fail,fail,fail,success'
  await application.until(async () => String(await application.evaluate(states)) === expected, 20_000)
  await application.quit()
  server.close()
  await removeFolder(folder)
})
