import { WHITELIST_ATTRIBUTES } from './rules'

type HtmlAttributes = Record<string, string>

let parser: DOMParser | undefined
/** The same tags come back at every render. */
const known = new Map<string, HtmlAttributes | null>()
const MAX_KNOWN = 500

function firstElement(html: string): Element | null {
  // Outside a page there is no HTML parser, and tags stay text.
  if (typeof DOMParser === 'undefined') return null
  parser ??= new DOMParser()
  return parser.parseFromString(html, 'text/html').body.firstElementChild
}

/** Pixels without leading zeros; anything but digits is dropped. */
function validWidthAndHeight(value: string): string {
  return /^\d+$/.test(value) ? value.replace(/^0+(?=\d)/, '') : ''
}

function readAttributes(element: Element): HtmlAttributes {
  const attrs: HtmlAttributes = element.tagName === 'IMG' ? { title: '', src: '', alt: '' } : {}
  for (const { name, value } of element.attributes) {
    if (!WHITELIST_ATTRIBUTES.has(name)) continue
    attrs[name] = name === 'width' || name === 'height' ? validWidthAndHeight(value) : value
  }
  return attrs
}

/** Every attribute of a tag, as it is written and in its order. */
export function writtenAttributes(openTag: string): HtmlAttributes {
  return Object.fromEntries([...(firstElement(openTag)?.attributes ?? [])].map(({ name, value }) => [name, value]))
}

/**
 * The allowed attributes of an inline tag; null when the page's parser keeps no element of it (a table row
 * outside a table, a tag that belongs in the head).
 */
export function getAttributes(openTag: string, html: string): HtmlAttributes | null {
  let attrs = known.get(openTag)
  if (attrs === undefined) {
    const element = firstElement(openTag)
    attrs = element && readAttributes(element)
    if (known.size >= MAX_KNOWN) known.clear()
    known.set(openTag, attrs)
  }
  if (attrs) return { ...attrs }
  const inner = html === openTag ? null : firstElement(html)
  return inner && readAttributes(inner)
}
