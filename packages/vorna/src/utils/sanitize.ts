import DOMPurify from 'dompurify'
import type { SanitizerProfile } from '../config'
import { escapeHTML } from './text'

/** The tags of "style", "script" and "title" elements become text, so that the elements show instead of vanishing. */
export function escapeInBlockHtml(html: string): string {
  return html.replace(
    /(<(style|script|title)(?=[\s/>])[^<>]*>)([\s\S]*?)(<\/\2(?=[\s/>])[^<>]*>)/gi,
    (_, open: string, _tag: string, content: string, close: string) =>
      `${escapeHTML(open)}${content}${escapeHTML(close)}`,
  )
}

/**
 * Whether a file lies in a folder that another machine shares. Windows would log in there with the user's name before
 * it asks for the file, and no document may decide where.
 */
export function isOnOtherMachine(address: string): boolean {
  if (!URL.canParse(address, 'file:///')) return false
  const { protocol, host } = new URL(address, 'file:///')
  // Browsers agree on what four slashes mean only where there are such folders.
  return protocol === 'file:' && (host !== '' || /^file:[\\/]{4}/i.test(address.replace(/\s/g, '')))
}

const LOADED_ATTRIBUTES = new Set(['src', 'srcset', 'poster', 'background', 'href', 'xlink:href', 'style'])

/** Everywhere but in a link, which somebody has to click. */
function loadsFromOtherMachine(element: Element, name: string, value: string): boolean {
  if (!LOADED_ATTRIBUTES.has(name) || (name.endsWith('href') && /^(?:a|area)$/i.test(element.localName))) return false
  if (name === 'srcset') return value.split(/[\s,]+/).some(isOnOtherMachine)
  if (name !== 'style') return isOnOtherMachine(value)
  // As the browser has read it: the style may write its characters in other ways.
  const { cssText } = (element as HTMLElement | SVGElement).style
  return Array.from(cssText.matchAll(/url\("([^"]*)"\)/g), ([, address = '']) => address).some(isOnOtherMachine)
}

const SHADOWS = ['text-shadow', 'box-shadow', 'filter', 'backdrop-filter']
/** From a hundred pixels on, and whatever the style would only compute: an "em" may be any length. */
const WIDE = /\d{3}(?:\.\d+)?px|\d(?!px|deg)[a-z]|\b(?:var|env|attr|calc|min|max|clamp)\(/i

/** A shadow that is spread over the whole window is drawn for minutes, and nothing else meanwhile. */
export function dropWideShadows(style: CSSStyleDeclaration) {
  for (const name of SHADOWS) if (WIDE.test(style.getPropertyValue(name))) style.removeProperty(name)
}

// There is nothing to clean outside a page.
if (DOMPurify.isSupported) {
  DOMPurify.addHook('uponSanitizeAttribute', (element, attribute) => {
    if (attribute.attrName === 'style') {
      dropWideShadows((element as HTMLElement | SVGElement).style)
      attribute.attrValue = element.getAttribute('style') ?? ''
    }
    if (loadsFromOtherMachine(element, attribute.attrName, attribute.attrValue)) attribute.keepAttr = false
  })
}

/** Safe markup. With HTML disabled the whole text shows as source. Needs a page. */
export function sanitize(html: string, profile: SanitizerProfile, disableHtml = false): string {
  const source = disableHtml ? escapeHTML(html) : escapeInBlockHtml(html)
  return DOMPurify.sanitize(source, { ...profile, RETURN_TRUSTED_TYPE: false })
}

/** The same, for whoever works on its elements. */
export function sanitizeToPage(html: string, profile: SanitizerProfile): HTMLElement {
  const body = DOMPurify.sanitize(escapeInBlockHtml(html), { ...profile, RETURN_DOM: true })
  if (!(body instanceof HTMLElement)) throw new Error('No page came of the markup')
  // Texts meet where an element between them has gone.
  body.normalize()
  return body
}

/** Blocks that are cleaned in one go. */
const PIECE = 20

/** The same markup as from `sanitize`, in pieces: for a whole book, whose cleaning gives way in between. */
export function* sanitizeInPieces(html: string, profile: SanitizerProfile): Generator<string> {
  const { body } = new DOMParser().parseFromString(escapeInBlockHtml(html), 'text/html')
  // The parser leaves out the space before the first element.
  yield /^[\r\n\t ]*/.exec(html)?.[0] ?? ''
  while (body.firstChild) {
    const piece = body.cloneNode() as HTMLElement
    for (let count = 0; count < PIECE && body.firstChild; count++) piece.append(body.firstChild)
    yield DOMPurify.sanitize(piece, { ...profile, RETURN_TRUSTED_TYPE: false })
  }
}
