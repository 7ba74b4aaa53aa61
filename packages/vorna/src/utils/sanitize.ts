import DOMPurify from 'dompurify'
import type { SanitizerProfile } from '../config'
import { holdsEndlessDrawing, isEndlessMarkup } from './endlessDrawing'
import { dropMisleadingNames, isAnchorName, parsePage } from './foreignPage'
import { escapeHTML } from './text'

/** The tags of "style", "script" and "title" elements become text, so that the elements show instead of vanishing. */
export function escapeInBlockHtml(html: string): string {
  return html.replace(
    /(<(style|script|title)(?=[\s/>])[^<>]*>)([\s\S]*?)(<\/\2(?=[\s/>])[^<>]*>)/gi,
    (_, open: string, _tag: string, content: string, close: string) =>
      `${escapeHTML(open)}${content}${escapeHTML(close)}`,
  )
}

/** How many can be in one another. */
const MOST_BOXES: Readonly<Record<string, number>> = { details: 100, summary: 100, fieldset: 10 }

/**
 * Boxes in each other, those that unfold a thousand times: the browser needs minutes to read or to lay out that, so it
 * gets other tags.
 */
function endBoxes(html: string): string {
  const depths: Record<string, number> = {}
  return html.replace(/<(\/?)(details|summary|fieldset)(?=[\s/>])/gi, (tag, end: string, name: string) => {
    const kind = name.toLowerCase()
    const depth = Math.max(0, (depths[kind] ?? 0) + (end ? -1 : 1))
    depths[kind] = depth
    return depth > (MOST_BOXES[kind] ?? 0) && !end ? '<span' : tag
  })
}

const readable = (html: string): string => endBoxes(escapeInBlockHtml(html))

/**
 * Whether a file lies in a folder that another machine shares. Windows would log in there with the user's name before
 * it asks for the file, and no document may decide where.
 */
export function isOnOtherMachine(address: string): boolean {
  // Windows takes a name with a port, too, which no other reader of addresses knows for files.
  if (!URL.canParse(address, 'file:///')) return true
  const { protocol, host } = new URL(address, 'file:///')
  // Browsers agree on what four slashes mean only where there are such folders.
  return protocol === 'file:' && (host !== '' || /^file:[\\/]{4}/i.test(address.replace(/\s/g, '')))
}

const LOADED_ATTRIBUTES = new Set(['src', 'srcset', 'poster', 'background', 'href', 'xlink:href'])

/** Whether an attribute would load what no document may ask for. A link has to be clicked. */
export function loadsRefused(tagName: string, name: string, value: string): boolean {
  if (name.endsWith('href') && /^(?:a|area)$/i.test(tagName)) return false
  return addressesIn(name, value).some((address) => isOnOtherMachine(address) || holdsEndlessDrawing(address))
}

/** All that an attribute would load. */
export function addressesIn(name: string, value: string): string[] {
  // Data has commas of its own.
  if (name === 'srcset') return [...value.split(/[\s,]+/), ...value.split(/\s+/)]
  return LOADED_ATTRIBUTES.has(name) ? [value] : addressesInStyle(name, value)
}

/** Of a style, or of an attribute that is one: the colour of a shape can be a file, too. */
export function addressesInStyle(name: string, value: string): string[] {
  if (!/url\(|image-set\(|\\/i.test(value)) return []
  // As the browser reads it: the style may write its characters in other ways.
  const { style } = document.createElement('span')
  style.cssText = name === 'style' ? value : `${name}: ${value}`
  return Array.from(style.cssText.matchAll(/url\("((?:[^"\\]|\\.)*)"\)/g), ([, address = '']) =>
    address.replace(/\\(?:([\da-f]{1,6}) ?|(.))/gi, (_, code?: string, character = '') =>
      code ? String.fromCodePoint(Number.parseInt(code, 16)) : character,
    ),
  )
}

const SHADOWS = ['text-shadow', 'box-shadow', 'filter', 'backdrop-filter']
/** From a hundred pixels on, and whatever the style would only compute: an "em" may be any length. */
const WIDE = /\d{3}(?:\.\d+)?px|\d(?!px|deg)[a-z]|\b(?:var|env|attr|calc|min|max|clamp)\(/i

/** Each layer is drawn by itself. */
const MOST_LAYERS = 20

/** A shadow that is spread over the whole window is drawn for minutes, and nothing else meanwhile. So are many. */
export function dropWideShadows(style: CSSStyleDeclaration) {
  for (const name of SHADOWS) {
    const value = style.getPropertyValue(name)
    if (WIDE.test(value) || value.split('(').length > MOST_LAYERS) style.removeProperty(name)
  }
}

/** Places of a table that its cells may cover together. */
const MOST_COVERED = 100_000
const covered = new WeakMap<Element, number>()

/** The browser makes room for every place that a cell covers, also where nothing else is. */
function coversTooMuch(element: Element, name: string): boolean {
  if (!/^(?:colspan|rowspan|span)$/.test(name)) return false
  const table = element.closest('table') ?? element
  const sides = ['colspan', 'rowspan', 'span'].map((side) => Number.parseInt(element.getAttribute(side) ?? '', 10) || 1)
  const sum = (covered.get(table) ?? 0) + sides.reduce((places, side) => places * side)
  covered.set(table, sum)
  return sum > MOST_COVERED
}

/** What is laid out or drawn anew for each of its kind around it, and how many may be in one another. */
const NESTED = [
  { names: ['columns', 'column-count', 'column-width'], most: 1 },
  { names: ['filter'], most: 3 },
  { names: ['backdrop-filter'], most: 3 },
  { names: ['-webkit-box-reflect'], most: 3 },
]

function dropNested(element: HTMLElement | SVGElement) {
  for (const { names, most } of NESTED) {
    const isSet = ({ style }: HTMLElement | SVGElement) =>
      names.some((name) => !['', 'auto', 'none'].includes(style.getPropertyValue(name)))
    if (!isSet(element)) continue
    let count = 1
    for (let outer = element.parentElement; outer; outer = outer.parentElement) if (isSet(outer)) count++
    if (count > most) for (const name of names) element.style.removeProperty(name)
  }
}

/** Elements within elements. Pages and drawings of people stay far below. */
const MOST_DEEP = 100

/** The browser lays out some elements again at each level around them, and breaks down when they are five hundred. */
function isTooDeep({ parentNode }: Node): boolean {
  let depth = 0
  for (let outer = parentNode; outer; outer = outer.parentNode) depth++
  return depth > MOST_DEEP
}

// There is nothing to clean outside a page.
if (DOMPurify.isSupported) {
  DOMPurify.addHook('beforeSanitizeElements', (node) => {
    if (node instanceof HTMLBodyElement) dropMisleadingNames(node)
    if (node instanceof HTMLTemplateElement) dropMisleadingNames(node.content)
    if (node instanceof Element && isTooDeep(node)) node.replaceWith(node.textContent)
  })
  DOMPurify.addHook('uponSanitizeAttribute', (element, attribute) => {
    if (attribute.attrName === 'style') {
      const { style } = element as HTMLElement | SVGElement
      dropWideShadows(style)
      dropNested(element as HTMLElement | SVGElement)
      attribute.attrValue = element.getAttribute('style') ?? ''
    }
    const { attrName, attrValue } = attribute
    if (loadsRefused(element.localName, attrName, attrValue) || coversTooMuch(element, attrName))
      attribute.keepAttr = false
    else if (isAnchorName(element, attrName)) attribute.forceKeepAttr = true
  })
}

/** Safe markup. With HTML disabled the whole text shows as source. Needs a page. */
export function sanitize(html: string, profile: SanitizerProfile, disableHtml = false): string {
  return clean(disableHtml ? escapeHTML(html) : readable(html), profile)
}

function clean(source: string | Node, profile: SanitizerProfile): string {
  const html = DOMPurify.sanitize(source, { ...profile, RETURN_TRUSTED_TYPE: false })
  return isEndlessMarkup(html) ? '' : html
}

/** The same, for whoever works on its elements. */
export function sanitizeToPage(html: string, profile: SanitizerProfile): HTMLElement {
  const body = DOMPurify.sanitize(readable(html), { ...profile, RETURN_DOM: true })
  if (!(body instanceof HTMLElement)) throw new Error('No page came of the markup')
  // Texts meet where an element between them has gone.
  body.normalize()
  return body
}

/** Blocks that are cleaned in one go. */
const PIECE = 20

/** The same markup as from `sanitize`, in pieces: for a whole book, whose cleaning gives way in between. */
export function* sanitizeInPieces(html: string, profile: SanitizerProfile): Generator<string> {
  const body = parsePage(readable(html))
  // They may draw each other's parts, which no single piece shows.
  if (isEndlessMarkup(html)) for (const drawing of body.querySelectorAll('svg')) drawing.remove()
  // The parser leaves out the space before the first element.
  yield /^[\r\n\t ]*/.exec(html)?.[0] ?? ''
  while (body.firstChild) {
    const piece = body.cloneNode() as HTMLElement
    for (let count = 0; count < PIECE && body.firstChild; count++) piece.append(body.firstChild)
    yield clean(piece, profile)
  }
}
