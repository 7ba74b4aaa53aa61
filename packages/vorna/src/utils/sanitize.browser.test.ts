/*
 * Sends markup that nests deeply, refers to itself or misuses names through the cleaning functions
 * and looks at what is left. The inputs are made by repetition, so a short source grows past a
 * limit in `sanitize`. The checks go both ways: what exceeds a limit has to go, while the text
 * around it and the harmless cases stay. Cleaning as a whole and in pieces has to agree, and
 * images and pasted markup, which come in by other functions, are held to the same.
 */
import { expect, test } from 'vitest'
import { normalizePastedHTML } from '../clipboard/pastedHtml'
import { EXPORT_PROFILE, PREVIEW_PROFILE } from '../config'
import { getImageSrc } from '../inlineRenderer/imageSource'
import { holdData } from '../state/heldData'
import { sanitize, sanitizeInPieces } from './sanitize'

/**
 * Opening and closing tags are separate entries, so a random row of them is seldom balanced. Many
 * change how the parser reads what follows: raw text, comments, tables, templates, foreign
 * elements, a second body.
 */
const MARKUP = [
  ...['<p>', '</p>', '<div onclick="a()">', '</div>', '<b>', '</b>', '<a href="javascript:a()">', '</a>', '<table>'],
  ...['<tr><td>', '</table>', '<pre>\n\n', '</pre>', '<script>a()', '</script>', '<style>', '</style>', '<template>'],
  ...['<svg><style>', '<math><mi>', '</svg>', '<img src="x" onerror="a()">', '<body onload="a()">', '<!-- ', ' -->'],
  ...[
    '<link href="a">',
    '<title>',
    '</title>',
    '<noscript>',
    '<form><input name="body">',
    '</form>',
    '\n',
    ' ',
    'a &lt;',
  ],
]

test('markup cleaned in pieces is what it is when cleaned as a whole', () => {
  // A fixed seed gives the same 500 documents in every run, so a failure can be repeated. The
  // product stays far below 2^53 and is therefore exact. The first step gives 48271, and 48271 %
  // 120 = 31 fragments for the first document.
  let seed = 1
  const random = (end: number) => {
    seed = (seed * 48271) % 2147483647
    return seed % end
  }
  for (let round = 0; round < 500; round++) {
    const html = Array.from({ length: random(120) }, () => MARKUP[random(MARKUP.length)]).join('')
    // The second argument of `expect` is the message, so a failure prints the markup that caused
    // it.
    expect([...sanitizeInPieces(html, EXPORT_PROFILE)].join(''), html).toBe(sanitize(html, EXPORT_PROFILE))
  }
})

// The names go between one pair of angle brackets, so those with brackets inside give two tags, or
// a tag, a letter and a tag.
test.each(['span', 'details><summary', 'ruby>a<rt'])(
  'elements within elements come to an end, and keep their text: <%s>',
  (tags) => {
    // Nothing is closed, so each repetition lies within the one before. Elements that are too deep
    // are replaced by their text, which is how "last" survives. The result is parsed again because
    // its depth as a page is what counts.
    const page = new DOMParser().parseFromString(
      sanitize(`${`<${tags}>`.repeat(800)}last`, PREVIEW_PROFILE),
      'text/html',
    )
    expect(page.body.textContent).toContain('last')
    // A chain of 120 child steps matches only where an element has 119 others above it, "html" and
    // "body" included. That leaves some room above `MOST_DEEP`, which is 100.
    expect(page.querySelector(Array(120).fill('*').join('>'))).toBeNull()
  },
)

// A form offers its fields as properties under their name or id, so `form.parentNode` no longer
// gives the parent. Code that climbs the tree or reads `style` from such a form gets a field
// instead.
test('a form that gives its fields for what a page is asked for ends, and takes nothing with it', async () => {
  const names = ['parentNode', 'parentElement', 'style', 'closest', 'getAttribute', 'children', 'before', 'nodeType']
  const fields = names.map((name) => `<input name="${name}"><input id="${name}">`).join('')
  const form = `<form style="columns: 2">${fields}<p style="columns: 2">in it</p></form>`
  // The form stands in the page and in a template, whose content is a tree of its own. The image
  // does to `document.body` what the fields do to the form.
  const html = `<p>first</p>${form}<template>${form}</template><img name="body" src="a"><p>last</p>`
  // The order matters: a form that took its neighbours with it would lose the first or the last
  // word.
  const words = /first[\s\S]*in it[\s\S]*last/
  expect(sanitize(html, PREVIEW_PROFILE)).toMatch(words)
  expect([...sanitizeInPieces(html, EXPORT_PROFILE)].join('')).toMatch(words)
  expect((await normalizePastedHTML(html)).innerHTML).toMatch(words)
})

/**
 * Base64 has no quotes or brackets, so the address fits into an attribute, into `url()` and into
 * another drawing as it is. `btoa` takes only characters up to U+00FF.
 */
const drawing = (content: string) =>
  `data:image/svg+xml;base64,${btoa(`<svg xmlns="http://www.w3.org/2000/svg" xmlns:xlink="http://www.w3.org/1999/xlink">${content}</svg>`)}`
/** Each shape draws the one before it ten times. */
const bomb = (shape: (id: number, last: number) => string) =>
  drawing(`<g id="s0"><path/></g>${Array.from({ length: 9 }, (_, at) => shape(at + 1, at)).join('')}<use href="#s9"/>`)

// Nine shapes follow `s0`, so `s9` stands for 10^9 paths although the source has only some ninety
// references. The cases differ in where the reference is written: an attribute, a style sheet, or
// a drawing inside the drawing. The last has no such growth, just thirty wide blurs in a row.
test.each([
  ['used again and again', bomb((id, last) => `<g id="s${id}">${`<use xlink:href="#s${last}"/>`.repeat(10)}</g>`)],
  ['as a mask', bomb((id, last) => `<mask id="s${id}">${`<path mask="url(#s${last})"/>`.repeat(10)}</mask>`)],
  [
    'by its style sheet',
    bomb(
      (id, last) =>
        `<style>.c${id} { fill: url("#s${last}") }</style><pattern id="s${id}">${`<path class="c${id}"/>`.repeat(10)}</pattern>`,
    ),
  ],
  [
    'in a picture that it holds',
    drawing(
      `<foreignObject><img xmlns="http://www.w3.org/1999/xhtml" src="${bomb((id, last) => `<g id="s${id}">${`<use href="#s${last}"/>`.repeat(10)}</g>`)}"/></foreignObject>`,
    ),
  ],
  [
    'by steps that blur more and more',
    drawing(`<filter id="f">${'<feGaussianBlur stdDeviation="300"/>'.repeat(30)}</filter><path filter="url(#f)"/>`),
  ],
])('a drawing that grows without end is not shown: %s', (_, address) => {
  expect(getImageSrc(address).src).toBe('')
  expect(getImageSrc(holdData(address)).src).toBe('')
  // Three ways to load the same address: a plain attribute, a style, and the `href` of an SVG
  // image, which is not a link to be clicked.
  for (const html of [
    `<img src="${address}">`,
    `<p style="background: url(${address})"></p>`,
    `<svg><image href="${address}"/></svg>`,
  ])
    expect(sanitize(html, PREVIEW_PROFILE)).not.toContain('data:')
})

// The counterpart, so that the limits do not hit ordinary drawings: twenty uses of 500 paths are
// 10,000, and the wide blur comes once. The path in the mask is no child of a "g", so the mask
// does not refer to itself.
test('a drawing that refers to its own parts is shown', () => {
  const address = drawing(
    `<style>path { fill: url(#c) } g > path { mask: url(#m) }</style><linearGradient id="c"><stop/></linearGradient><mask id="m"><path/></mask><filter id="f"><feGaussianBlur stdDeviation="150"/></filter><path filter="url(#f)"/><g id="g">${'<path/>'.repeat(500)}</g>${'<use href="#g"/>'.repeat(20)}`,
  )
  expect(getImageSrc(address).src).toBe(address)
  expect(sanitize(`<img src="${address}">`, PREVIEW_PROFILE)).toContain(address)
})

test.each(['mask', 'clip-path', 'marker-end'])('nor one that stands in the document itself: %s', (property) => {
  const tag = property === 'clip-path' ? 'clipPath' : property.replace('-end', '')
  // `s1` refers to `s0`, which does not exist, so the chain has an end. Each further level
  // multiplies by ten: two levels stay small, nine do not.
  const build = (levels: number) =>
    `<svg>${Array.from({ length: levels }, (_, at) => `<${tag} id="s${at + 1}">${`<path ${property}="url(#s${at})"/>`.repeat(10)}</${tag}>`).join('')}</svg>`
  // `clean` gives up the whole result here, not just the drawing.
  expect(sanitize(build(9), PREVIEW_PROFILE)).toBe('')
  expect(sanitize(build(2), PREVIEW_PROFILE)).toContain('url(#s1)')
  // Each level by itself is harmless, and may be far from the next.
  const parts = build(9).replaceAll(`</${tag}>`, `</${tag}></svg>${'<p>far</p>'.repeat(50)}<svg>`)
  // The levels are 51 nodes apart and a piece takes 20, so no piece holds two of them. Only the
  // look at the whole markup beforehand finds the chain; it removes the drawings and leaves the
  // paragraphs.
  const cleaned = [...sanitizeInPieces(parts, EXPORT_PROFILE)].join('')
  expect([cleaned.includes('url('), cleaned.includes('far')]).toEqual([false, true])
})

test.each(['columns: 2', 'column-count: 2', 'column-width: 1px'])(
  'only the outermost columns of a document are laid out as such: %s',
  (columns) => {
    // Outer elements are cleaned first. The second finds itself and the outermost set, two where
    // one may be, and loses its columns; so does each one further in. The colour shows that the
    // rest of the style stays.
    const html = sanitize(`<div style="${columns}; color: red">`.repeat(20), PREVIEW_PROFILE)
    expect(html.match(/column/g)).toHaveLength(1)
    expect(html.match(/color/g)).toHaveLength(20)
  },
)

test.each([
  ['i style="filter: blur(1px)"', /blur/g, 3],
  ['i style="backdrop-filter: blur(1px)"', /blur/g, 3],
  ['i style="-webkit-box-reflect: below"', /below/g, 3],
  ['fieldset', /<fieldset/g, 10],
])('what is drawn or laid out again for each around it comes to an end: %s', (tag, part, most) => {
  // Fifty levels are fewer than `MOST_DEEP`, so only the limit of each kind is at work. The length
  // is exact: fewer than allowed would fail, too.
  expect(sanitize(`<${tag}>`.repeat(50), PREVIEW_PROFILE).match(part)).toHaveLength(most)
})

test('a text that would move stands still', () => {
  expect(sanitize('<marquee>a <b>b</b></marquee>', PREVIEW_PROFILE)).toBe('a <b>b</b>')
})

test('the cells of a table cover no more places than can be laid out', () => {
  // Counts "colspan" and "rowspan" alike. Without a match the result is undefined, not 0.
  const count = (html: string) => sanitize(`<table><tr>${html}</table>`, PREVIEW_PROFILE).match(/span=/g)?.length
  // A cell covers 3 × 2 = 6 places and is counted once for each of its two attributes: 12,000 for
  // all, below the 100,000 allowed.
  expect(count('<td colspan="3" rowspan="2">a</td>'.repeat(1000))).toBe(2000)
  // The first cell alone covers 60 million places, and the sum belongs to the table, so all later
  // cells lose their attributes as well.
  expect(count('<td colspan="1000" rowspan="60000">a</td>'.repeat(1000))).toBeUndefined()
  // A hundred cells reach 100,000, which is still allowed; from the next one on the attribute
  // goes.
  expect(count('<td colspan="1000">a</td>'.repeat(1000))).toBeLessThan(200)
})
