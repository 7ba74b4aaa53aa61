/** What pages carry beside their text, and what they say by looks alone, in the words of ordinary HTML. */

import { DEFAULT_KEEPS } from '../state/htmlToMarkdown'
import { written } from '../state/pageSigns'
import { appendAll, replaceWithAll } from '../utils/dom'
import { mendFormats } from './formatsHtml'
import { isBlank, startsBlock } from './pagePieces'

export function mendWebHtml(body: HTMLElement) {
  for (const math of body.querySelectorAll('math, .katex[role="math"]')) writeFormula(math)
  for (const formula of body.querySelectorAll('.inline-math')) formula.textContent = written(formula.textContent)
  for (const element of body.querySelectorAll('button, select, textarea, svg:not(svg svg)')) element.remove()
  for (const heading of body.querySelectorAll('p[role="heading"]')) {
    const level = Number(heading.getAttribute('aria-level'))
    if (level >= 1 && level <= 6) rename(heading, `h${level}`)
  }
  for (const item of body.querySelectorAll('li[role="checkbox"]')) writeCheckbox(item)
  for (const summary of body.querySelectorAll('summary')) rename(summary, 'p')
  for (const quote of body.querySelectorAll('q')) replaceWithAll(quote, ['“', ...quote.childNodes, '”'])
  for (const code of body.querySelectorAll('code')) if (!code.closest('pre')) writeCode(code)
  for (const link of body.querySelectorAll('a')) {
    // Chats repeat the address there.
    if (link.title === link.getAttribute('href')) link.removeAttribute('title')
    if (isEmpty(link)) link.remove()
    else {
      encodeAddress(link, 'href')
      if (link.querySelector(BLOCKS)) linkTexts(link)
    }
  }
  for (const element of body.querySelectorAll<HTMLElement>('[style*="display"]')) partBlock(element)
  for (const image of body.querySelectorAll('img')) {
    takeLateSource(image)
    if (EMOJI.test(image.alt)) {
      image.replaceWith(written(image.alt))
      continue
    }
    encodeAddress(image, 'src')
    image.alt = image.alt.replace(/\s+/g, ' ')
    if (image.title) image.title = image.title.replace(/\s+/g, ' ')
  }
  for (const element of body.querySelectorAll<HTMLElement>('span[style]')) nameStyle(element)
  mendFormats(body)
  for (const element of body.querySelectorAll(DEFAULT_KEEPS.join())) strip(element)
  for (const list of body.querySelectorAll('ul, ol')) joinList(list)
  for (const item of body.querySelectorAll<HTMLLIElement>('ol > li[value]')) countFrom(item)
  writeBlankLines(body)
  for (const lineBreak of body.querySelectorAll('br')) partParagraphs(lineBreak)
  for (const lineBreak of [...body.querySelectorAll('br')].reverse()) if (isLastInBlock(lineBreak)) lineBreak.remove()
}

export function rename(element: Element, name: string) {
  const renamed = element.ownerDocument.createElement(name)
  for (const { name: attribute, value } of element.attributes) renamed.setAttribute(attribute, value)
  appendAll(renamed, element.childNodes)
  element.replaceWith(renamed)
}

/** Formulas are drawn several times over, for eyes and for readers, with their source in between or beside them. */
function writeFormula(math: Element) {
  const source =
    math.querySelector('annotation[encoding="application/x-tex"]')?.textContent ??
    math.getAttribute(math.matches('.katex') ? 'aria-label' : 'alttext')
  if (!source?.trim()) return
  const tex = source.trim().replace(/^\{\\displaystyle\s+([\s\S]*)\}$/, '$1')
  const display = math.closest('.katex-display, mjx-container[display="true"]')
  const drawn = display ?? math.closest('.katex, mjx-container, .mwe-math-element') ?? math
  const isBlock = display !== null || math.getAttribute('display') === 'block'
  const formula = math.ownerDocument.createElement(isBlock ? 'pre' : 'span')
  if (isBlock) formula.className = 'multiple-math'
  formula.textContent = isBlock ? tex : written(`$${tex.replace(/\s+/g, ' ')}$`)
  drawn.replaceWith(formula)
}

/** Code holds nothing but text: a link goes around it. */
function writeCode(code: Element) {
  const link = code.querySelector('a')
  if (link?.textContent === code.textContent) {
    code.replaceWith(link)
    code.textContent = link.textContent
    link.replaceChildren(code)
  } else if (code.firstElementChild) code.replaceChildren(code.textContent)
}

/** A picture of a box. */
function writeCheckbox(item: Element) {
  const box = item.ownerDocument.createElement('input')
  box.type = 'checkbox'
  box.toggleAttribute('checked', item.getAttribute('aria-checked') === 'true')
  item.querySelector('img[aria-roledescription="checkbox"]')?.replaceWith(box)
}

/** Many sites draw them as pictures, with the character or its name beside it. */
const EMOJI =
  /^(?:(?=.*[\p{Extended_Pictographic}\p{Regional_Indicator}])[\p{Extended_Pictographic}\p{Emoji_Component}]+|:[\w+-]+:)$/u

/** Spaces and parentheses would end it in Markdown. */
function encodeAddress(element: Element, attribute: string) {
  const address = element.getAttribute(attribute)
  if (address && /[\s()<>]/.test(address))
    element.setAttribute(
      attribute,
      address
        .trim()
        .replace(/[\s()<>]/g, (sign) => `%${sign.charCodeAt(0).toString(16).padStart(2, '0').toUpperCase()}`),
    )
}

/** Headings carry links to themselves, which show nothing or a sign. */
const isEmpty = (link: HTMLAnchorElement) => /^[\s#¶§🔗\u200b]*$/u.test(link.textContent) && !link.querySelector('img')

const BLOCKS = 'p, div, h1, h2, h3, h4, h5, h6, ul, ol, table, blockquote, pre'
const INNERMOST = `:is(p, div, h1, h2, h3, h4, h5, h6, li):not(:has(${BLOCKS}))`

/** Markdown has links within a block only, while pages make one of a whole card. */
function linkTexts(link: HTMLAnchorElement) {
  for (const block of link.querySelectorAll(INNERMOST)) {
    if (!block.textContent.trim() && !block.querySelector('img')) continue
    const inner = link.cloneNode() as Element
    appendAll(inner, block.childNodes)
    block.append(inner)
  }
  replaceWithAll(link, link.childNodes)
}

const SHOWN_AS_BLOCK = /^(?:block|flex|grid|flow-root|list-item|table)$/
const WITHIN_TEXT = /^(?:span|a|b|strong|i|em|label|time|small|cite|code|u|font)$/

/** What is written as part of a text, and shown below it. */
function partBlock(element: HTMLElement) {
  if (!WITHIN_TEXT.test(element.localName) || !SHOWN_AS_BLOCK.test(element.style.display) || element.closest('pre'))
    return
  const { ownerDocument: document } = element
  if (element.closest('td, th, h1, h2, h3, h4, h5, h6')) {
    if (element.nextSibling) element.after(element.closest('td, th') ? document.createElement('br') : ' ')
    return
  }
  const block = document.createElement('div')
  element.replaceWith(block)
  block.append(element)
}

/** Pages put something small in the place of a picture until the reader comes near it. */
export function takeLateSource(image: HTMLImageElement) {
  const names = ['data-src', 'data-lazy-src', 'data-original', 'data-lazy']
  const late = names.map((name) => image.getAttribute(name)).find((source) => source && !source.startsWith('data:'))
  const sets = [image.getAttribute('srcset'), image.getAttribute('data-srcset')]
  const given = image.getAttribute('src') ?? ''
  const isPlaceholder = !given || (given.startsWith('data:') && given.length < PLACEHOLDER_LENGTH)
  const [largest] = sets.flatMap((set) => (set ? [set.trim().split(/,\s+/).at(-1)?.split(/\s+/)[0] ?? ''] : []))
  const source = late || (isPlaceholder && !largest?.startsWith('data:') ? largest : '')
  if (!source) return
  image.setAttribute('src', source)
  // The same picture for readers without scripts.
  const { nextElementSibling: next } = image
  if (next?.localName === 'noscript') next.remove()
}

/** Characters that such a thing takes at most. */
const PLACEHOLDER_LENGTH = 1000

const STYLES = [
  ['text-decoration', /line-through/, 'del'],
  ['text-decoration', /underline/, 'u'],
  ['vertical-align', /^super$/, 'sup'],
  ['vertical-align', /^sub$/, 'sub'],
] as const

function nameStyle(element: HTMLElement) {
  for (const [property, value, name] of STYLES) {
    if (!value.test(element.style.getPropertyValue(property)) || element.closest(name) || !element.textContent.trim())
      continue
    // The rest of its look stays around it.
    const named = element.ownerDocument.createElement(name)
    appendAll(named, element.childNodes)
    element.append(named)
  }
}

/** These stay HTML in the Markdown, where nobody wants to read styles. */
function strip(element: Element) {
  // Links are underlined anyway.
  if (element.localName === 'u' && (element.closest('a') || element.querySelector('a'))) {
    replaceWithAll(element, element.childNodes)
    return
  }
  for (const inner of [element, ...element.querySelectorAll('*')]) {
    for (const { name } of [...inner.attributes]) if (!/^(?:href|src|alt)$/.test(name)) inner.removeAttribute(name)
    if (inner.localName === 'span') replaceWithAll(inner, inner.childNodes)
  }
}

const isList = (element: Element | null | undefined): element is Element => /^[uo]l$/.test(element?.localName ?? '')

/** Some programs write each item, or each level, as a list of its own that names its depth. */
const depthOf = (list: Element) => {
  const level = list.firstElementChild?.getAttribute('data-aria-level')
  return level ? Number(level) - 1 : Number(list.getAttribute('data-indent'))
}

const isAlone = ({ previousElementSibling, nextElementSibling, parentNode }: Element) =>
  !previousElementSibling &&
  !nextElementSibling &&
  [...(parentNode?.childNodes ?? [])].every((node) => isBlank(node) || node instanceof Element)

/** Where the kind of list changes with the level, word processors begin a new one, in as many lists as it is deep. */
function unwrapList(wrapper: Element): Element {
  let list = wrapper
  let depth = 0
  while (list.childElementCount === 1 && isList(list.firstElementChild)) {
    list = list.firstElementChild
    depth++
  }
  if (depth === 0) return list
  list.setAttribute('data-indent', String(depth))
  wrapper.replaceWith(list)
  return list
}

/** Whether the numbers of a list do not go on with those of the one before it. */
const startsAnew = (list: Element, before: Element) =>
  list instanceof HTMLOListElement &&
  before instanceof HTMLOListElement &&
  !list.firstElementChild?.hasAttribute('data-aria-level') &&
  list.start !== before.start + before.childElementCount

/** From an item that has a number of its own on, the list is another one. */
function countFrom(item: HTMLLIElement) {
  const { parentElement: list } = item
  if (!(list instanceof HTMLOListElement)) return
  const items = [...list.children]
  const index = items.indexOf(item)
  if (item.value === list.start + index) return
  if (index === 0) {
    list.start = item.value
    return
  }
  const others = list.ownerDocument.createElement('ol')
  others.start = item.value
  appendAll(others, items.slice(index))
  list.after(others)
}

function joinList(outer: Element) {
  const list = unwrapList(outer)
  const { parentElement: wrapper } = list
  if (wrapper?.localName === 'div' && isAlone(list)) wrapper.replaceWith(list)
  let target = list.previousElementSibling
  if (!isList(target) || (list.previousSibling instanceof Text && list.previousSibling.data.trim())) return
  for (let depth = depthOf(target); depth < depthOf(list); depth++) {
    const item: Element | null = target.lastElementChild
    const inner: Element | null | undefined = item?.lastElementChild
    if (!isList(inner)) {
      item?.append(list)
      return
    }
    target = inner
  }
  if (target.localName !== list.localName || startsAnew(list, target)) {
    if (target !== list.previousElementSibling) target.after(list)
    return
  }
  appendAll(target, list.childNodes)
  list.remove()
}

/** Messages are one text, shown as it was typed. */
function writeBlankLines(body: HTMLElement) {
  const { ownerDocument: document } = body
  const texts = document.createTreeWalker(body, NodeFilter.SHOW_TEXT)
  const typed: Text[] = []
  while (texts.nextNode()) {
    const text = texts.currentNode as Text
    if (!/\n\s*\n/.test(text.data) || text.parentElement?.closest('pre')) continue
    const styled = text.parentElement?.closest<HTMLElement>('[style*="white-space"]')
    if (/^(?:pre|break-spaces)/.test(styled?.style.whiteSpace ?? '')) typed.push(text)
  }
  for (const text of typed) {
    const breaks = () => [document.createElement('br'), document.createElement('br')]
    replaceWithAll(
      text,
      text.data.split(/\n\s*\n/).flatMap((part, index) => (index > 0 ? [...breaks(), part] : [part])),
    )
  }
}

/** Two line breaks in a row leave an empty line, as in most mails. */
function partParagraphs(lineBreak: Element) {
  if (!lineBreak.parentNode || lineBreak.closest('table, pre, h1, h2, h3, h4, h5, h6')) return
  const run: ChildNode[] = []
  for (let next = lineBreak.nextSibling; next && (isBlank(next) || next.nodeName === 'BR'); next = next.nextSibling)
    run.push(next)
  if (!run.some(({ nodeName }) => nodeName === 'BR')) return
  for (const node of run) node.remove()
  lineBreak.replaceWith(lineBreak.ownerDocument.createElement('div'))
}

/** Where it shows nothing. What stands behind it there goes too, or looking at each of many would take forever. */
function isLastInBlock(lineBreak: Element): boolean {
  let node: Element | null = lineBreak
  while (node) {
    while (node.nextSibling) {
      if (!isBlank(node.nextSibling)) return startsBlock(node.nextSibling)
      node.nextSibling.remove()
    }
    node = node.parentElement
    if (/^(?:p|div|li|td|th|h[1-6]|blockquote|body)$/.test(node?.localName ?? '')) return true
  }
  return false
}
