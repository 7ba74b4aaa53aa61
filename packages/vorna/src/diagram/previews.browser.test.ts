/*
 * Mounts Markdown in an editor and checks what its previews of diagrams, charts, formulas and HTML
 * show. Diagrams are drawn some time after mounting, so their tests poll the preview until a
 * drawing or an error is there and then look at its elements. Other tests check the limits of a
 * document: its scripts do not run, its styles do not reach the page around it, and its data and
 * pictures cause no requests that they should not. The spy struck is shared by the whole file and
 * cleared before each test.
 */
import { afterEach, beforeAll, beforeEach, describe, expect, test, vi } from 'vitest'
import { mount, nextFrame, type TestEditor, unmountAll } from '../../test/support/editor'

const fence = (language: string, source: string) => `\`\`\`${language}\n${source}\n\`\`\``
/**
 * Takes the first preview of the document, whichever kind it is. Where there is none, a detached
 * empty element makes the expectation fail instead of the access. Tests that keep the result rely
 * on the editor filling the same element again.
 */
const previewOf = ({ vorna }: TestEditor) =>
  vorna.domNode.querySelector<HTMLElement>('.vn-diagram-preview, .vn-math-preview, .vn-html-preview') ??
  document.createElement('i')

// What draws is built when it is first asked for, which takes a busy machine longer than any drawing.
beforeAll(() => import('./aside'))

/**
 * Handlers and script addresses in a document can reach a function only by its global name, so the
 * spy is put among the globals.
 */
const struck = vi.fn()
beforeEach(() => {
  struck.mockClear()
  Object.assign(globalThis, { struck })
})
afterEach(unmountAll)

/**
 * Each source shows the name Ada somewhere in its drawing, so a test can wait for that text
 * whatever the language is.
 */
const SOURCES = {
  mermaid: 'graph LR\n  A[Ada] --> B',
  flowchart: 'a=>start: Ada\nb=>end\na->b',
  sequence: 'Ada->Боб: 你好',
  'vega-lite': '{"data": {"values": [{"a": "Ada"}]}, "mark": "bar", "encoding": {"x": {"field": "a"}}}',
}

/**
 * The given parts come last and replace the defaults. The sixty equal letters with a different one
 * at the end are there for the pattern that cannot match them.
 */
const chart = (spec: object) =>
  JSON.stringify({ data: { values: [{ a: `${'a'.repeat(60)}!`, n: 1 }] }, mark: 'bar', ...spec })

describe('a diagram', () => {
  test.each(Object.entries(SOURCES))('%s is drawn, and scales down', async (language, source) => {
    const preview = previewOf(mount(fence(language, source)))
    await expect.poll(() => preview.textContent).toContain('Ada')
    // Without a view box a narrower drawing would be cut off instead of made smaller.
    expect(preview.querySelector('svg')?.hasAttribute('viewBox')).toBe(true)
    // The search covers the whole document, so a stage left behind outside the preview fails the
    // test as well.
    expect(document.querySelector('.vn-diagram-stage')).toBeNull()
  })

  test('keeps its labels in their places also in a text that runs from right to left', async () => {
    const editor = mount(fence('sequence', SOURCES.sequence))
    // The direction is inherited by the drawing. Text in SVG that starts at a point would then run
    // to the left of it, out of its place.
    editor.vorna.domNode.dir = 'rtl'
    await expect.poll(() => previewOf(editor).textContent).toContain('Ada')
    const [drawing, label] = ['svg', 'svg text'].map((part) => previewOf(editor).querySelector(part))
    // A missing drawing counts as infinitely far to the right, so the comparison cannot succeed
    // without one.
    expect(label?.getBoundingClientRect().left).toBeGreaterThan(drawing?.getBoundingClientRect().left ?? Infinity)
  })

  // The patterns hold the part of a message that leads a writer to the fault, such as the line. In
  // the last case the line itself is well formed, but a flowchart without a connection is refused
  // too.
  test.each([
    ['mermaid', 'graph LR\n  A -->', /line 3/],
    ['vega-lite', '{"a": ', /JSON/],
    ['sequence', 'a b c', /line 1/],
    ['flowchart', 'a=>start: A\nb(yes)->a', /Line 2: "b"/],
    ['flowchart', 'a=>start: A\nb=>end:B\na->b', /Line 2: expected/],
    ['flowchart', 'a=>start: A', /Nothing is connected/],
  ])('%s tells what is wrong', async (language, source, message) => {
    const preview = previewOf(mount(fence(language, source)))
    await expect.poll(() => preview.querySelector('.vn-diagram-error-detail')?.textContent).toMatch(message)
    expect(preview.textContent).toContain('< Invalid Diagram Code >')
  })

  // A font from the system has nothing to download, and the other one cannot be fetched. Neither
  // may keep the diagram from being drawn.
  test.each([
    ['of the system', 'local("DejaVu Sans"), local("Arial")'],
    ['that is missing', 'url("http://localhost:1/font.woff2")'],
  ])('is drawn where a sheet gives the text a font %s', async (_where, source) => {
    const sheet = document.createElement('style')
    sheet.textContent = `@font-face { font-family: Own; src: ${source} } body { font-family: Own }`
    document.head.append(sheet)
    try {
      const preview = previewOf(mount(fence('mermaid', SOURCES.mermaid)))
      await expect.poll(() => preview.textContent).toContain('Ada')
    } finally {
      // The sheet applies to the whole page, so it has to go even when the expectation fails, or
      // later tests would be drawn with its font.
      sheet.remove()
    }
  })

  test('is announced before it is there, and never called empty', () => {
    // Read in the same turn as the mounting, before anything drawn later can have replaced the
    // notice.
    expect(previewOf(mount(fence('mermaid', SOURCES.mermaid))).textContent).toBe('Loading...')
  })

  test('follows its source: the last one wins, also when there is none', async () => {
    // The bar marks the cursor, so the ten typed letters land before the 1 and change the source
    // again and again while drawings may still be under way.
    const editor = mount(fence('sequence', 'Ada->Bob: |1'))
    const preview = previewOf(editor)
    await expect.poll(() => preview.querySelector('svg')).not.toBeNull()
    await editor.press('abcdefghij')
    await expect.poll(() => preview.textContent).toContain('abcdefghij1')
    expect(preview.textContent).not.toContain('Loading...')
    editor.vorna.selectAll()
    await editor.press('{Backspace}')
    // A drawing that was still on its way when the source was deleted must not come back over this
    // notice.
    await expect.poll(() => preview.textContent).toBe('< Empty Diagram >')
  })

  test('is drawn when it comes near the window', async () => {
    const editor = mount(Array.from({ length: 100 }, () => fence('flowchart', SOURCES.flowchart)).join('\n\n'))
    await expect.poll(() => previewOf(editor).querySelector('svg')).not.toBeNull()
    // Gives diagrams far from the window time to appear, should they be drawn after all. Counting
    // at once would prove nothing.
    await new Promise((resolve) => setTimeout(resolve, 500))
    expect(editor.vorna.domNode.querySelectorAll('.vn-diagram-preview svg').length).toBeLessThan(20)
    const last = editor.vorna.editor.scrollPage?.lastChild
    if (last) editor.vorna.editor.scrollPage?.jumpTo(last)
    await expect.poll(() => last?.domNode.querySelector('svg')).not.toBeNull()
  })

  test('does not move the text below under a reader when it comes, and needs no more room the next time', async () => {
    const bottom = ({ vorna }: TestEditor) =>
      vorna.editor.scrollPage?.lastContentInDescendant()?.domNode.getBoundingClientRect().bottom ?? 0
    // Reports how far the text below moved between mounting and drawing, and how much of the
    // preview's height the drawing leaves unused. The wheel event stands for a reader who has
    // begun to scroll.
    const draw = async (source: string, isRead: boolean) => {
      const shown = mount(`${fence('sequence', source)}\n\nbelow`)
      const before = bottom(shown)
      if (isRead) document.body.dispatchEvent(new WheelEvent('wheel', { bubbles: true }))
      await expect.poll(() => previewOf(shown).querySelector('svg')).not.toBeNull()
      await nextFrame()
      const height = previewOf(shown).querySelector('svg')?.getBoundingClientRect().height ?? 0
      return { height, moved: bottom(shown) - before, spare: previewOf(shown).offsetHeight - height }
    }
    // One message is reckoned at 105 + 45 + 34 = 184 pixels by likelyHeight. With such a source
    // the text below must not move at all, even without a reader.
    expect((await draw('Ada->Bob: as high as it looks', false)).moved).toBe(0)
    // Whose messages are none.
    const low = (name: string) => `Ada->Bob: ${name}${'\n# ->'.repeat(10)}`
    // The ten comment lines hold arrows, so likelyHeight counts eleven messages: 105 + 45 * 11 +
    // 34 = 634 pixels, far more than the one real message needs. Under a reader the surplus stays
    // as empty room.
    const read = await draw(low('how high'), true)
    expect(read.moved).toBe(0)
    expect(read.spare).toBeGreaterThan(200)
    // Nobody has scrolled here, so the surplus is given up and the text below moves up. The other
    // name makes this a source that has not been drawn before.
    const opened = await draw(low('how low'), false)
    expect(opened.moved).toBeLessThan(-200)
    expect(opened.spare).toBeLessThan(20)

    unmountAll()
    // The same source as the one that was read. While it is still loading it takes about the
    // height of its earlier drawing, not the 634 pixels of the estimate.
    const again = previewOf(mount(`${fence('sequence', low('how high'))}\n\nbelow`))
    expect(again.textContent).toBe('Loading...')
    expect(again.offsetHeight).toBeLessThan(read.height + 20)
  })

  test('of PlantUML asks only the server that was set', async () => {
    const offline = previewOf(mount(fence('plantuml', 'A -> B')))
    await expect.poll(() => offline.querySelector('[data-role="plantuml-offline"]')).not.toBeNull()
    expect(offline.querySelector('img')).toBeNull()
    // The spaces around the server have to be trimmed, or the address would not begin as the
    // pattern demands.
    const drawn = previewOf(mount(fence('plantuml', 'A -> B'), { plantumlServer: ' http://localhost:1 ' }))
    // As PlantUML's own encoder writes it.
    await expect.poll(() => drawn.querySelector('img')?.src).toMatch(/^http:\/\/localhost:1\/svg\/[\w-]+$/)
  })
})

// Calls to struck are put wherever the language offers a place: handlers, scripts, links, click
// lines and fields of data. The word seen has to appear, so a preview that shows nothing does not
// pass.
describe('nothing in a document runs:', () => {
  const strike = 'javascript:struck()'
  // The picture cannot be loaded, so its error handler would run by itself, without a click.
  const image = '<img src=x onerror=struck()>'
  test.each([
    ['HTML', `<div>seen${image}<a href="${strike}">a</a><script>struck()</script><svg onload=struck()></svg></div>`],
    [
      'Mermaid',
      fence('mermaid', `graph LR\n  A["seen${image}"] --> B\n  click A "${strike}"\n  click B call struck()`),
    ],
    ['a flowchart', fence('flowchart', `a=>start: seen:>${strike}\nb=>end: b:$struck\na->b`)],
    [
      'a chart',
      fence(
        'vega-lite',
        JSON.stringify({
          title: 'seen',
          data: { values: [{ a: strike }] },
          mark: 'bar',
          encoding: { href: { field: 'a' }, x: { field: 'a' } },
        }),
      ),
    ],
  ])('%s', async (_, markdown) => {
    const preview = previewOf(mount(markdown))
    await expect.poll(() => preview.textContent).toContain('seen')
    await nextFrame()
    for (const element of preview.querySelectorAll('*')) {
      for (const { name, value } of element.attributes) {
        expect(`${name}=${value}`).not.toMatch(/^on|^(?:xlink:)?href=javascript/i)
      }
      // A listener added by a script leaves no attribute to be found above, so each element is
      // clicked as well.
      element.dispatchEvent(new MouseEvent('click', { bubbles: true, cancelable: true }))
    }
    // Errors of pictures and delayed calls arrive later than the click, so the spy is asked after
    // a pause.
    await new Promise((resolve) => setTimeout(resolve, 200))
    expect(struck).not.toHaveBeenCalled()
  })
})

describe('a chart', () => {
  // Waits for an error too, so a chart that is refused fails at the expectation that it breaks and
  // not by running out of time.
  const drawn = async (spec: object) => {
    const preview = previewOf(mount(fence('vega-lite', JSON.stringify(spec))))
    await expect.poll(() => preview.querySelector('svg, .vn-diagram-error')).not.toBeNull()
    return preview
  }

  // The chart joins what it has read to an address and tries to use that as a picture, a link, a
  // colour, an outline and a blend mode. One picture whose address is written in the source is
  // there for comparison.
  test('shows public data, but tells nobody what it has read', async () => {
    // The page fetches for the worker, so a spy in the page sees the request. Every call gets a
    // new response, since a body can be read once.
    const asked = vi.spyOn(window, 'fetch').mockImplementation(async () => new Response('[{"secret": "s3cret"}]'))
    const picture = 'https://example.org/named.png'
    const preview = await drawn({
      data: { url: 'https://example.org/data.json' },
      transform: [{ calculate: "'https://example.org/?' + datum.secret", as: 'made' }],
      layer: [
        { mark: { type: 'image', width: 9, height: 9 }, encoding: { url: { field: 'made' } } },
        { mark: { type: 'image', width: 9, height: 9, url: picture } },
        { mark: 'text', encoding: { text: { field: 'secret' }, href: { field: 'made' } } },
        {
          mark: { type: 'point', color: { expr: "'\\\\75rl(' + datum.made + ')'" } },
          encoding: { stroke: { value: { expr: "'url(' + datum.made + ')'" } } },
        },
        { mark: { type: 'bar', blend: { expr: "'normal; background: url(' + datum.made + ')'" } } },
      ],
    })
    // Shows that the data arrived and were drawn. Otherwise the expectations below would hold for
    // an empty chart, too.
    expect(preview.textContent).toContain('s3cret')
    const addresses = [...preview.querySelectorAll('*')].flatMap((element) =>
      ['href', 'xlink:href', 'src'].map((name) => element.getAttribute(name)),
    )
    // The loader's sanitize lets through addresses that stand in the source. The three made by the
    // chart are refused, and the named picture is left.
    expect(addresses.filter(Boolean)).toEqual([picture])
    // Paints and blend modes can carry an address inside a style value, which the list of
    // attributes above does not cover.
    expect(preview.querySelector('svg')?.outerHTML).not.toMatch(/\(https:[^)]*s3cret/)
    expect(asked.mock.calls.map(([address]) => address)).toEqual(['https://example.org/data.json'])
    asked.mockRestore()
  })

  // A bound parameter asks for a slider inside the element that its selector finds. The chart runs
  // in a worker, which has no such page, so the element has to keep its text.
  test('reaches nothing outside its drawing', async () => {
    const page = document.body.appendChild(document.createElement('div'))
    page.className = 'beside'
    page.textContent = 'beside'
    await drawn({
      data: { values: [{ a: 1 }] },
      params: [{ name: 'q', value: 1, bind: { input: 'range', element: '.beside' } }],
      mark: 'bar',
    })
    expect(page.innerHTML).toBe('beside')
    page.remove()
  })
})

// The pattern can split sixty letters in 2^59 ways before it fails, and the axis asks for a
// hundred million ticks. The two Mermaid sources are simple but very long.
test.each([
  ['a pattern of a chart', 'vega-lite', chart({ transform: [{ calculate: 'test(/^(a+)+$/, datum.a)', as: 'b' }] })],
  ['an axis', 'vega-lite', chart({ encoding: { x: { field: 'n', type: 'quantitative', axis: { tickCount: 1e8 } } } })],
  ['a history', 'mermaid', `gitGraph\n${'commit\n'.repeat(7000)}`],
  ['a mind map', 'mermaid', `mindmap\n  root\n${'    a\n'.repeat(4000)}`],
])('%s that keeps busy is given up, the page goes on, and the next is drawn', async (_, language, source) => {
  const start = performance.now()
  let longest = 0
  let last = start
  // Without a delay the timer fires as often as the browser lets it. The longest gap between two
  // turns is therefore the longest time for which the page stood still.
  const timer = setInterval(() => {
    longest = Math.max(longest, performance.now() - last)
    last = performance.now()
  })
  // The second diagram is in the same language, so it shows that giving up the first leaves its
  // renderer able to work.
  const { vorna } = mount(`text\n\n${fence(language, source)}\n\n${fence(language, SOURCES[language as 'mermaid'])}`)
  const [busy, next] = vorna.domNode.querySelectorAll('.vn-diagram-preview')
  await expect.poll(() => busy?.querySelector('svg, .vn-diagram-error')).not.toBeNull()
  clearInterval(timer)
  expect(busy?.textContent).toContain('takes too long')
  // On a busy machine each turn takes longer, and so does all of it.
  expect(longest).toBeLessThan((last - start) / 2)
  await expect.poll(() => next?.textContent).toContain('Ada')
})

// Browsers read backslashes in such addresses as slashes and drop tabs and leading spaces, so a
// check of the first two characters would miss some of these spellings.
test('pictures of another machine are not asked for, in whatever way they are written', async () => {
  const places = [
    '//host/share/x.png',
    '//host@80/share/x.png',
    '\\\\host\\share\\x.png',
    'file://host/x.png',
    'file:////host/x.png',
    ' /\t/host/x.png',
  ]
  // Puts each spelling where HTML, CSS and SVG can name a picture. In the style the name of the
  // url function is itself written with an escape.
  const html = places.map(
    (place) =>
      `<img src="${place}" srcset="a.png, ${place.replace('\t', '')} 2x"><video src="${place}" poster="${place}"></video><p style="background: \\75rl('${place.replaceAll('\\', '/')}')">a</p><svg><image href="${place}"/><path fill="url('${place.replaceAll('\\', '/')}#a')"/></svg>`,
  )
  // The last spelling holds a space and a tab, which a plain Markdown address cannot, so it is
  // tried in HTML alone.
  const { vorna } = mount(
    `<div>\n${html.join('\n')}\n</div>\n\n${places
      .slice(0, 5)
      .map((place) => `![a](${place})`)
      .join(' ')}`,
  )
  await nextFrame()
  for (const element of vorna.domNode.querySelectorAll('.vn-html-preview *, img')) {
    for (const { name, value } of element.attributes) expect(`${name}=${value}`).not.toContain('host')
  }
  // The slash after the name keeps the test server out of the result when it runs on localhost
  // with a port.
  expect(performance.getEntriesByType('resource').filter(({ name }) => name.includes('host/'))).toEqual([])
})

describe('styles of a document stay inside its text:', () => {
  // If it took effect, this would lay the element over the whole window and above everything else.
  const cover = 'position: fixed !important; inset: 0; background: red; z-index: 99999'
  test.each([
    ['a sheet', '<div>a<style>.beside { display: none }</style x></div>'],
    ['a sheet in a drawing', '<div><svg><style>.beside { display: none }</style></svg>a</div>'],
    ['a sheet without an end', '<div>a<style>.beside { display: none }</div>'],
    ['a block', `<div><p style="${cover}">a</p></div>`],
    ['a class of the window', '<b class="cover">a</b>'],
    ['a tag', `<b style="${cover}">a</b>`],
    ['ruby', `<ruby>a<rt style="${cover}">b</rt></ruby>`],
  ])('%s', (_, markdown) => {
    const page = document.createElement('div')
    // The page has a class of the same name, which a document might borrow to get the effect
    // without a style of its own.
    page.innerHTML = `<style>.cover { ${cover.replace('!important', '')} }</style><p class="beside">beside</p>`
    document.body.prepend(page)
    const { vorna } = mount(`first\n\n${markdown}\n\n|last`)
    for (const element of [page.querySelector('.beside'), vorna.domNode.querySelector('.vn-content')]) {
      element?.scrollIntoView()
      const { left = 0, top = 0 } = element?.getBoundingClientRect() ?? {}
      // The topmost element at a point just inside has to belong to the paragraph. A cover would
      // be hit instead, and a hidden paragraph has no box in which it could be hit.
      expect(element?.contains(document.elementFromPoint(left + 5, top + 5))).toBe(true)
    }
    page.remove()
  })
})

describe('a formula', () => {
  test('follows its source, and says what is wrong with it', async () => {
    const editor = mount('$$\nx^|2\n$$')
    const preview = previewOf(editor)
    await expect.poll(() => preview.querySelector('.katex-display annotation')?.textContent).toBe('x^2')
    // Leaves a brace open in the exponent, so the formula cannot be read until it is taken back.
    await editor.press('{{')
    expect(preview.querySelector('.vn-math-error')?.textContent).toMatch(/expected '}'/i)
    editor.vorna.selectAll()
    await editor.press('{Backspace}')
    expect(preview.textContent).toBe('< Empty Mathematical Formula >')
    // The first step brings the deleted source back and the second removes the open brace, after
    // which the formula can be set again.
    editor.vorna.undo()
    editor.vorna.undo()
    expect(preview.querySelector('.katex')).not.toBeNull()
  })
})

describe('HTML', () => {
  // Blank content counts as empty, and a bracket inside an attribute does not end the tag. An
  // element without text is content, so no notice replaces it.
  test.each([
    ['<div>\n\n</div>', '<Empty HTML Block>'],
    ['<div title="a>b"> </div>', '<Empty HTML Block>'],
    ['<video></video>', ''],
    ['<div><i></i></div>', ''],
  ])('%j shows %j', (markdown, shown) => {
    expect(previewOf(mount(markdown)).textContent).toBe(shown)
  })

  test('finds pictures beside the document', () => {
    globalThis.DIRNAME = '/home/ada'
    const preview = previewOf(mount('<div><img src="b.png"><img src="//x"></div>'))
    const sources = [...preview.querySelectorAll('img')].map((image) => image.getAttribute('src'))
    // A relative address is resolved against the folder of the document. One that leads to another
    // machine is emptied.
    expect(sources).toEqual(['file:///home/ada/b.png', ''])
    // The folder is a global and would outlive this test.
    globalThis.DIRNAME = ''
  })

  // The typed letter shows where the click puts the cursor: behind the opening line of a formula,
  // but before the first tag of HTML.
  test.each([
    ['$$\nx\n$$', '$$\ny|x\n$$'],
    ['<div>x</div>', 'y|<div>x</div>'],
  ])('a click on the preview of %j opens the source', async (source, typed) => {
    const editor = mount(`|a\n\n${source}`)
    previewOf(editor).click()
    await editor.press('y')
    expect(editor.marked()).toBe(`a\n\n${typed}`)
  })

  // The cursor would open the source of the block it stands in, so it goes to the first block
  // without a preview. If there is none, it stays at the start.
  test.each([
    ['<div>x</div>\n\n$$\nx\n$$\n\ntext', '<div>x</div>\n\n$$\nx\n$$\n\n|text'],
    ['<div>x</div>', '|<div>x</div>'],
  ])('a document opens with its previews shown, when it can: %j', (source, marked) => {
    expect(mount(source).marked()).toBe(marked)
  })

  test('follows its source once that is left', async () => {
    const editor = mount('a\n\n<div>\n<p>old</p>\n</div>\n\nb')
    const preview = previewOf(editor)
    preview.click()
    await editor.press('<p>new</p>{Enter}')
    // The typed paragraph goes in before the div and becomes a direct child of the preview. The
    // old one is inside the div and is not found by this.
    const added = () => preview.querySelector(':scope > p')?.textContent
    // The source is still being edited, so the preview has to show its former state.
    expect(added()).toBeUndefined()
    editor.vorna.editor.scrollPage?.firstContentInDescendant()?.setCursor(0, 0, true)
    await expect.poll(added).toBe('new')
  })

  test('what answers a click itself still does', () => {
    const editor = mount('|a\n\n<details><summary>more</summary>text</details>')
    previewOf(editor).querySelector('summary')?.click()
    expect(previewOf(editor).querySelector('details')?.open).toBe(true)
    // Opening the details is the browser's own answer to the click. The block must not also become
    // active and show its source.
    expect(editor.vorna.domNode.querySelector('.vn-html-block.vn-active')).toBeNull()
  })
})
