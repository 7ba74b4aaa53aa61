/*
 * Turns diagrams, vector images and formulas into pictures in a real browser and checks what comes
 * back. The whole-document tests mount Markdown and pass the editor to drawPictures, while the
 * others hand data addresses straight to redrawPicture. A picture is judged by loading its address
 * again and reading its natural size or its pixels. Diagrams that fail are expected as entries
 * with an empty address, not as rejections.
 */
import { afterEach, expect, test, vi } from 'vitest'
import { mount, unmountAll } from '../../test/support/editor'
import { drawPictures, redrawPicture } from './pictures'

afterEach(unmountAll)

/**
 * Waits for the load event, because before it the natural size is zero and there is nothing to
 * copy to a canvas. A picture that the browser refuses rejects and fails the test.
 */
async function load(address: string): Promise<HTMLImageElement> {
  const image = new Image()
  image.src = address
  await new Promise((resolve, reject) => {
    image.onload = resolve
    image.onerror = reject
  })
  return image
}

test('each diagram that can be drawn has a picture of its own size, wherever it stands', async () => {
  const sources = {
    mermaid: 'graph LR\n  A[Ada] --> B',
    flowchart: 'a=>start: Ada\nb=>end\na->b',
    sequence: 'Ada->Bob: Hi',
    'vega-lite': '{"data": {"values": [{"a": "Ada"}]}, "mark": "bar", "encoding": {"x": {"field": "a"}}}',
  }
  const fences = Object.entries(sources).map(([type, source]) => `\`\`\`${type}\n${source}\n\`\`\``)
  // The quote nests the fences, so they are found only by descending into child blocks. The first
  // is repeated outside it and must not be drawn twice: six fences give five entries.
  const quoted = fences.join('\n\n').replace(/^/gm, '> ')
  const { vorna } = mount(`${quoted}\n\n${fences[0]}\n\n\`\`\`mermaid\ngraph LR\n  A -->\n\`\`\`\n`)
  const pictures = await drawPictures(vorna)
  // The faulty diagram stands last. Taking its entry off leaves the drawn ones to be compared with
  // the sources in their order.
  expect(pictures.pop()).toMatchObject({ address: '', leftOut: ['mermaid: graph LR'] })
  expect(pictures.map(({ type, source }) => [type, source])).toEqual(Object.entries(sources))
  for (const { address, width = 0 } of pictures) {
    const image = await load(address)
    expect(width).toBeGreaterThan(20)
    expect(image.naturalWidth).toBeGreaterThanOrEqual(width * 2)
    const canvas = new OffscreenCanvas(image.naturalWidth, image.naturalHeight)
    const context = canvas.getContext('2d')
    context?.drawImage(image, 0, 0)
    const { data = new Uint8ClampedArray() } = context?.getImageData(0, 0, canvas.width, canvas.height) ?? {}
    // The canvas was filled with white, so a dark value proves that something was drawn. Every
    // fourth value is opacity and is skipped.
    expect(data.some((value, index) => index % 4 < 3 && value < 100)).toBe(true)
  }
})

test('nobody is asked for the pictures in a diagram, which is drawn all the same', async () => {
  const address = 'https://nowhere.invalid/a.png'
  // Mermaid takes a picture in a label or as a shape. The address must come back as written: a
  // data address in its place would be filtered out, and leftOut would be empty.
  const sources = [`graph LR\n  A["<img src='${address}' />"] --> B`, `flowchart LR\n  A@{ img: "${address}", h: 60 }`]
  const { vorna } = mount(sources.map((source) => `\`\`\`mermaid\n${source}\n\`\`\`\n`).join('\n'))
  const pictures = await drawPictures(vorna)
  expect(pictures.map(({ leftOut }) => leftOut)).toEqual([[address], [address]])
})

test('a document whose diagrams take too long together goes out without the last ones', async () => {
  const fences = ['a', 'b', 'c'].map((name) => `\`\`\`flowchart\n${name}=>start: Ada\nz=>end\n${name}->z\n\`\`\`\n`)
  const { vorna } = mount(fences.join('\n'))
  let now = 0
  // Each reading of the clock adds 25 seconds. The limit is set at 25 + 60 = 85, the first two
  // drawings start at 50 and 75, and the third at 100 is refused.
  vi.spyOn(performance, 'now').mockImplementation(() => (now += 25_000))
  const pictures = await drawPictures(vorna).finally(() => vi.restoreAllMocks())
  expect(pictures.map(({ address }) => address !== '')).toEqual([true, true, false])
})

test('a vector picture is drawn finer than it is shown, and a broken one is refused', async () => {
  const svg = (inside: string) =>
    `data:image/svg+xml,${encodeURIComponent(`<svg xmlns="http://www.w3.org/2000/svg"${inside}`)}`
  const { address, width } = await redrawPicture(svg(' width="40" height="20"/>'))
  const image = await load(address)
  // The width stays that of the page, while the picture has three times as many pixels along each
  // side.
  expect([width, image.naturalWidth, image.naturalHeight]).toEqual([40, 120, 60])
  await expect(redrawPicture(svg('><rect'))).rejects.toThrow()
})

test('a formula is drawn with its letters, and tells how far it reaches below the line', async () => {
  const [plain, fraction, numbered] = await Promise.all(
    ['x', '\\dfrac{\\sqrt{a}}{b}', '\\displaystyle \\begin{align}x\\tag{1}\\end{align}'].map((formula) =>
      redrawPicture(`data:application/x-tex,${encodeURIComponent(formula)}`),
    ),
  )
  // The denominator hangs below the line. The margin counts in both depths, so the two are
  // compared with each other.
  expect(fraction?.depth).toBeGreaterThan((plain?.depth ?? 0) + 4)
  // The number is set two ems beside the formula, and the measured width has to include it.
  expect(numbered?.width).toBeGreaterThan((plain?.width ?? 0) + 40)
  const image = await load(fraction?.address ?? '')
  const canvas = new OffscreenCanvas(image.naturalWidth, image.naturalHeight)
  const context = canvas.getContext('2d')
  context?.drawImage(image, 0, 0)
  const { data = new Uint8ClampedArray() } = context?.getImageData(0, 0, canvas.width, canvas.height) ?? {}
  expect(data.filter((value, index) => index % 4 === 0 && value < 100).length).toBeGreaterThan(50)
  await expect(redrawPicture('data:application/x-tex,%5Cfrac%7B')).rejects.toThrow()
})
