/*
 * Checks the messages between the page and the main process: that values, order and errors survive
 * the way, and that framed documents and outside files stay out of reach. The page sends back
 * whatever comes on `bounce`, so one `win.send` tests both directions and its result appears in
 * `bounced`. The handlers are registered once, before the window opens, and the lists they fill
 * are emptied before each test. The echo lives in the page, so a reload removes it and it must be
 * set up again.
 */
import { execFileSync } from 'node:child_process'
import { randomBytes } from 'node:crypto'
import { existsSync, readdirSync, rmSync } from 'node:fs'
import { join } from 'node:path'
import { isDeepStrictEqual } from 'node:util'
import { afterAll, beforeAll, beforeEach, expect, test } from 'vitest'
import type { Win } from '../src'
import { evaluate, waitFor } from '../src/testing'
import { listen, type Started, start } from './harness'

let started: Started
let win: Win
const counted: unknown[] = []
const bounced: unknown[][] = []
const lengths: number[] = []

beforeAll(async () => {
  started = await start()
  const { ipc } = started.runtime
  ipc.on('count', (_win, value: unknown) => counted.push(value))
  ipc.on('bounced', (_win, ...values: unknown[]) => bounced.push(values))
  // It serves both `invoke` and `send`, so `lengths` shows the order of arrival across the two;
  // only `invoke` gets the returned number.
  const measure = (_win: Win, text: string) => {
    lengths.push(text.length)
    return text.length
  }
  ipc.handle('length', measure)
  ipc.on('length', measure)
  ipc.onSync('counted', () => counted.length)
  ipc.handle('fail', () => {
    throw Object.assign(new Error('no such file'), { code: 'ENOENT' })
  })
  // The handler's result is itself a function, which cannot be sent.
  ipc.handle('unsendable', () => () => 1)
  win = await started.open()
  await evaluate(win, `void runtime.on('bounce', (...values) => runtime.send('bounced', ...values))`)
})

beforeEach(() => {
  // The handlers hold on to these arrays, so they are emptied rather than replaced.
  for (const list of [counted, bounced, lengths]) list.length = 0
})

afterAll(() => started.end())

test('values arrive as they were sent, both ways', async () => {
  // 7919 is odd, so any 256 bytes in a row hold each value once: 0, 239, 222 and so on.
  const bytes = Uint8Array.from({ length: 3000 }, (_, at) => (at * 7919) % 256)
  // These are values that plain JSON would lose or change, a record that resembles a tagged value,
  // and an own key named `__proto__`, which `JSON.parse` creates as ordinary data.
  const values = [
    'äöü \u0000 \u2028 𝒳 and half a sign: \ud835',
    [undefined, null, Number.NaN, Number.NEGATIVE_INFINITY, 1e21],
    bytes,
    new Map<string, unknown>([
      ['picture', new Uint8Array([0, 255])],
      ['nested', new Map([[1, new Set(['a'])]])],
    ]),
    new Date(86_400_000),
    { $rt: 'bytes', v: 'a record that looks like a tagged one' },
    JSON.parse('{"__proto__": {"polluted": [1]}, "plain": {"text": ""}}'),
  ]
  win.send('bounce', ...values)
  await waitFor(() => bounced.length)
  expect(bounced[0]).toEqual(values)
  // Had the key been assigned on arrival, it would have replaced the prototype of the record.
  expect(Object.getPrototypeOf(bounced[0]![6])).toBe(Object.prototype)
})

test('a picture of a megabyte crosses whole', async () => {
  const picture = Buffer.alloc(1_000_000, 'picture äö\0')
  win.send('bounce', picture)
  const back = await waitFor(() => bounced[0]?.[0])
  expect(Buffer.compare(picture, back as Uint8Array)).toBe(0)
})

test('a book crosses whole and in its turn, and leaves the page room for other things', async () => {
  // The timer records the longest gap between two ticks. The page counts as free if that gap is
  // under half the time of the crossing.
  const cross = `new Promise((resolve) => {
      const book = '𝒳 and äöü; '.repeat(300_000)
      const start = performance.now()
      let last = start
      let longest = 0
      const timer = setInterval(() => {
        longest = Math.max(longest, performance.now() - last)
        last = performance.now()
      })
      runtime.send('length', 'before')
      runtime.invoke('length', book).then((length) => {
        clearInterval(timer)
        const isFree = longest < (performance.now() - start) / 2
        resolve({ isWhole: length === book.length, isFree })
      })
      runtime.send('length', 'behind')
    })`
  // A busy machine can hold the page up for once, but not each time.
  let isFree = false
  // Wholeness and order must hold in every attempt; only the timing may fail and be tried again.
  for (let attempt = 0; attempt < 10 && !isFree; attempt++) {
    lengths.length = 0
    const crossing = await evaluate<{ isWhole: boolean; isFree: boolean }>(win, cross)
    await waitFor(() => lengths.length === 3)
    // The piece of text is 12 units long, as 𝒳 counts for two, and 300,000 of them make 3,600,000.
    // The short message behind the book must not overtake it.
    expect(lengths).toEqual(['before'.length, 3_600_000, 'behind'.length])
    expect(crossing.isWhole).toBe(true)
    isFree = crossing.isFree
  }
  expect(isFree).toBe(true)
})

test('documents with pictures cross exactly, whichever end had a picture first, and leave no file', async () => {
  const random = (length: number) => randomBytes(length).toString('base64')
  // The raw sizes run from 20,000 to 220,000 bytes, which base64 turns into 26,668 to 293,336
  // characters.
  const pictures = Array.from({ length: 6 }, (_, at) => `data:image/png;base64,${random(20_000 + at * 40_000)}`)
  const documents = Array.from({ length: 5 }, (_, at) => {
    // Document 1 gets pictures 1 and 5 one character short, and document 3 gets picture 3 three
    // short, so almost equal pictures must not be taken for each other.
    const texts = pictures.map((picture, other) =>
      (other * at) % 4 === 1 ? picture.slice(0, -at) : `![ä](${picture})`,
    )
    // The marker `;base64,` also stands where no picture follows, next to control characters and
    // half a sign.
    return `\u0001${at}\u0001 "𝒳" ;base64,\r\n${texts.slice(at % 4).join('\\')}\ud835;base64,`
  })
  const folder = join(started.userData, 'browser/messages')
  const exchange = async () => {
    bounced.length = 0
    for (const document of documents) win.send('bounce', document, [document])
    await waitFor(() => bounced.length === documents.length)
    // Comparing to a plain true keeps a failure from printing megabytes of text.
    expect(bounced.every((values, at) => isDeepStrictEqual(values, [documents[at], [documents[at]]]))).toBe(true)
    // Here the page has the texts first, and the `a` text comes twice. Sending them back then
    // tests the other direction.
    const own = `['a', 'b', 'a'].map((letter) => ';base64,' + letter.repeat(300_000) + '.')`
    await evaluate(win, `${own}.forEach((text) => runtime.send('bounced', text))`)
    await waitFor(() => bounced.length === documents.length + 3)
    for (const [text] of bounced.slice(-3)) win.send('bounce', text)
    await waitFor(() => bounced.length === documents.length + 6)
    expect(bounced.slice(-3)).toEqual(['a', 'b', 'a'].map((letter) => [`;base64,${letter.repeat(300_000)}.`]))
    // The folder may not exist at all; if it does, its files must go once both ends are done.
    await waitFor(() => !existsSync(folder) || readdirSync(folder).length === 0)
  }
  // What cannot be sent tells the page of no picture.
  expect(() => win.send('bounce', documents[1], () => 1)).toThrow(TypeError)
  await exchange()
  const ready = new Promise((resolve) => win.once('ready', resolve))
  await win.reload()
  await ready
  // The reloaded page has lost its listener and whatever it had received, while the main process
  // has kept running.
  await evaluate(win, `void runtime.on('bounce', (...values) => runtime.send('bounced', ...values))`)
  await exchange()
  // As on a full disk.
  rmSync(folder, { recursive: true })
  // New texts, which neither end has met. There are six pictures, so `documents` grows from five
  // to six, and the counts in `exchange` follow its length.
  pictures.forEach((_, at) => {
    documents[at] = `;base64,${random(300_000)}`
  })
  await exchange()
})

test.skipIf(process.platform === 'win32')('a picture that is a pipe holds no other file of the page back', async () => {
  const pipe = join(started.userData, 'pipe.png')
  // Opening a pipe to read waits for a writer, and none ever comes, so the picture has to be
  // refused instead of read.
  execFileSync('mkfifo', [pipe])
  const picture = `const picture = new Image(); picture.src = ${JSON.stringify(`file://${pipe}`)}`
  expect(await evaluate(win, `${picture}; picture.decode().then(() => 'shown', () => 'refused')`)).toBe('refused')
  win.send('bounce', 'x'.repeat(500_000))
  await waitFor(() => bounced.length === 1)
})

test('a synchronous question sees every message that was sent before it', async () => {
  // The question is asked after messages 999, 1999 and 2999. An answer below 1000, 2000 or 3000
  // would mean that it had overtaken some of them.
  const seen = await evaluate(
    win,
    `(() => {
      const seen = []
      for (let at = 0; at < 3000; at++) {
        runtime.send('count', at)
        if (at % 1000 === 999) seen.push(runtime.sync('counted'))
      }
      return seen
    })()`,
  )
  expect(seen).toEqual([1000, 2000, 3000])
  expect(counted).toEqual(Array.from({ length: 3000 }, (_, at) => at))
})

test('what was pushed before the page listened is kept, in order over all channels', async () => {
  for (let at = 0; at < 100; at++) win.send(at % 2 ? 'odd' : 'even', at)
  // `odd` gets its listener first, but if its messages were handed over at once, the list would
  // start with 1, 3, 5 instead of 0, 1, 2.
  const heard = await evaluate<number[]>(
    win,
    `new Promise((resolve) => {
      const heard = []
      for (const channel of ['odd', 'even'])
        runtime.on(channel, (at) => { heard.push(at); if (at === 99) resolve(heard) })
    })`,
  )
  expect(heard).toEqual(Array.from({ length: 100 }, (_, at) => at))
})

test.each([
  ['fail', { name: 'Error', message: 'no such file', code: 'ENOENT' }],
  ['missing', { name: 'Error', message: 'No handler is registered for "missing".' }],
  ['unsendable', { name: 'TypeError', message: expect.stringContaining('function') }],
])('the failure of "%s" reaches the page that asked', async (channel, error) => {
  const fault = await evaluate(
    win,
    `runtime.invoke('${channel}').catch(({ name, message, code }) => ({ name, message, code }))`,
  )
  // `toEqual` passes over undefined values, so the rows without a code demand that none arrives.
  expect(fault).toEqual(error)
})

test('a framed document has no way to the main process', async () => {
  // The empty frame has the page's origin, so the page can look into its globals, where none of
  // the four names may exist.
  const found = await evaluate(
    win,
    `(() => {
      const frame = document.body.appendChild(document.createElement('iframe'))
      const inner = frame.contentWindow
      return [inner.__rtPage, inner.__rtHost, inner.__runtime, inner.__rtSetup].map((value) => typeof value)
    })()`,
  )
  expect(found).toEqual(Array(4).fill('undefined'))
})

test('a page reads no file beside its folder, and does not leave it', async () => {
  const heard = listen(win, 'close-request', 'ready')
  // The same way out in several spellings: absolute, relative, with encoded dots or slash, and
  // climbing past the root.
  const outside = [
    'file:///etc/hostname',
    `${import.meta.dirname}/harness.ts`,
    '../harness.ts',
    '%2e%2e/harness.ts',
    '..%2fharness.ts',
    '/../../../../etc/hostname',
  ]
  for (const address of outside) {
    // Success begins with `read` and a failure becomes its error text, so a refusal can be told
    // from a file.
    const read = await evaluate(win, `fetch('${address}').then((r) => r.text()).then((text) => 'read ' + text, String)`)
    expect(read, address).toMatch(/^TypeError/)
    // Importing is tried as well, since a module is loaded in another way than a fetched text.
    const run = await evaluate(win, `import('${address}').then(() => 'ran', String)`)
    expect(run, address).toMatch(/^TypeError/)
  }
  // A file in the folder still opens, so the refusals above are not just a `fetch` that fails for
  // everything.
  expect(await evaluate(win, `fetch('page.js').then((r) => r.text())`)).toContain('runtime')
  await evaluate(win, `void (location.href = 'file:///etc/hostname')`)
  await evaluate(win, `void (location.href = 'https://example.org/')`)
  // A blocked navigation gives no signal, so the test waits a while and then finds no event and
  // the same title.
  await new Promise((resolve) => setTimeout(resolve, 300))
  expect(heard).toEqual([])
  expect(await evaluate(win, 'document.title')).toBe('Fixture')
})
