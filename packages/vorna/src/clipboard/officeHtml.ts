/** What office programs put on the clipboard, in the words of ordinary HTML. */

import { IMAGE_EXT_REG } from '../config'
import { isOnOtherMachine } from '../utils'
import { appendAll, replaceWithAll } from '../utils/dom'
import { LOCAL_PICTURE } from './imageUploads'
import { readSymbolFonts } from './symbolFonts'
import { rename } from './webHtml'

/** Kinds of paragraph that have an element of their own. */
const PARAGRAPHS = [
  ['MsoTitle', 'h1'],
  ['MsoQuote', 'blockquote'],
  ['MsoIntenseQuote', 'blockquote'],
] as const

/** Marks of notes, tables of contents and the like: the places that they lead to are not pasted as such. */
const INNER_LINK = /^(?:file:[^#]*)?#(?:_|ftnt|cmnt|sdfootnote|sdendnote)/i

export function mendOfficeHtml(body: HTMLElement) {
  const isOffice = body.ownerDocument.querySelector('meta[name="generator" i], [class^="Mso"]') !== null
  // They wrap their source, while a line break in other HTML is one that somebody has made.
  if (isOffice) joinSourceLines(body)
  readSymbolFonts(body)
  for (const end of body.querySelectorAll('.EOP')) end.remove()
  for (const link of body.querySelectorAll('a[href*="#"]'))
    if (INNER_LINK.test(link.getAttribute('href') ?? '')) replaceWithAll(link, link.childNodes)
  for (const [kind, name] of PARAGRAPHS)
    for (const paragraph of body.querySelectorAll(`p.${kind}`)) rename(paragraph, name)
  gatherListParagraphs(body)
  findPictures(body)
  for (const marker of body.querySelectorAll('[style*="mso-list" i] [style*="mso-list:" i]'))
    marker.textContent = `${marker.textContent.trim()} `
  for (const list of body.querySelectorAll(':is(ul, ol) > :is(ul, ol)')) list.previousElementSibling?.append(list)
  for (const list of body.querySelectorAll('ul, ol')) {
    // Many programs write each item as a paragraph. Empty lines are for those that hold more than one thing.
    const isTight = isOffice || [...list.children].every(isOneParagraph)
    for (const paragraph of list.querySelectorAll<HTMLElement>(':scope > li > p')) {
      // Lines that stand close together.
      if (isTight || Number.parseFloat(paragraph.style.marginBottom) === 0)
        replaceWithAll(paragraph, paragraph.childNodes)
    }
  }
}

const isOneParagraph = ({ childNodes }: Element) => {
  const names = [...childNodes].filter((node) => node.textContent?.trim()).map((node) => node.nodeName)
  return !names.includes('P') || names.every((name, index) => (index === 0 ? name === 'P' : /^[UO]L$/.test(name)))
}

function joinSourceLines(body: HTMLElement) {
  const texts = body.ownerDocument.createTreeWalker(body, NodeFilter.SHOW_TEXT)
  while (texts.nextNode()) {
    const text = texts.currentNode as Text
    if (!text.parentElement?.closest('pre')) text.data = text.data.replace(/\s*\n\s*/g, ' ')
  }
}

const ROMAN = /^m{0,3}(?:cm|cd|d?c{0,3})(?:xc|xl|l?x{0,3})(?:ix|iv|v?i{0,3})$/
const DIGITS: Readonly<Record<string, number>> = { i: 1, v: 5, x: 10, l: 50, c: 100, d: 500, m: 1000 }

/** What "3.", "1.2.3", "b)" or "(iv)" count up to; null for a bullet. Of a letter that is a Roman number too, the less. */
function readNumber(marker: string): number | null {
  const [, digits, letters = '', end] = /^\(?(?:[\d.]*?(\d+)|([a-z]{1,9}))([.)]*)$/i.exec(marker.trim()) ?? []
  if (digits) return Number(digits)
  if (!letters || !end) return null
  const signs = [...letters.toLowerCase()]
  const values = signs.map((sign) => DIGITS[sign] ?? 0)
  const roman = values.reduce((sum, value, index) => sum + (value < (values[index + 1] ?? 0) ? -value : value), 0)
  // After "z" comes "aa".
  const isAlphabetic = signs.every((sign) => sign === signs[0])
  const place = 26 * (signs.length - 1) + (signs[0]?.charCodeAt(0) ?? 0) - 96
  const readings = [...(ROMAN.test(signs.join('')) ? [roman] : []), ...(isAlphabetic ? [place] : [])]
  return readings.length > 0 ? Math.min(...readings) : null
}

interface IOfficeList {
  element: Element
  level: number
  /** Of the next item; null for bullets. */
  next: number | null
}

/** Paragraphs that name their list and level, with the marker as text at their start. */
function gatherListParagraphs(body: HTMLElement) {
  /** From the outermost on. A part that was copied may begin at any level. */
  let lists: IOfficeList[] = []
  for (const paragraph of body.querySelectorAll('p[style*="mso-list"]')) {
    const level = Number(/mso-list:[^;]*level(\d)/.exec(paragraph.getAttribute('style') ?? '')?.[1])
    if (!level) continue
    // Bookmarks lie in spans around both the marker and the text.
    const spans = [...paragraph.querySelectorAll('span')]
    const marker = spans.find((span) => /mso-list:\s*ignore/i.test(span.getAttribute('style') ?? ''))
    const number = readNumber(marker?.textContent ?? '')
    marker?.remove()

    if (paragraph.previousElementSibling !== lists[0]?.element) lists = []
    while ((lists.at(-1)?.level ?? 0) > level) lists.pop()
    const last = lists.at(-1)
    let list = last
    if (!list || list.level < level || list.next !== number) {
      const element = body.ownerDocument.createElement(number === null ? 'ul' : 'ol')
      if (number !== null && number !== 1) element.setAttribute('start', String(number))
      if (last?.level === level) lists.pop()
      const item = lists.at(-1)?.element.lastElementChild
      if (item) item.append(element)
      else paragraph.before(element)
      list = { element, level, next: number }
      lists.push(list)
    }
    const item = body.ownerDocument.createElement('li')
    appendAll(item, paragraph.childNodes)
    list.element.append(item)
    if (number !== null) list.next = number + 1
    paragraph.remove()
  }
}

/** Pictures that the program has put into files. Those that nobody can reach are at least named. */
function findPictures(body: HTMLElement) {
  for (const image of body.querySelectorAll<HTMLImageElement>('img[src^="file:" i]')) {
    const address = image.getAttribute('src') ?? ''
    const path = isOnOtherMachine(address) || !URL.canParse(address) ? '' : new URL(address).pathname
    if (IMAGE_EXT_REG.test(path)) {
      image.setAttribute('src', path)
      image.className = LOCAL_PICTURE
    } else image.replaceWith(image.alt || decodeURI(address.replace(/^.*[\\/]/, '')))
  }
}
