/** What office programs put on the clipboard, in the words of ordinary HTML. */

import { appendAll, replaceWithAll } from '../utils/dom'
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
  for (const end of body.querySelectorAll('.EOP')) end.remove()
  for (const link of body.querySelectorAll('a[href*="#"]'))
    if (INNER_LINK.test(link.getAttribute('href') ?? '')) replaceWithAll(link, link.childNodes)
  for (const [kind, name] of PARAGRAPHS)
    for (const paragraph of body.querySelectorAll(`p.${kind}`)) rename(paragraph, name)
  gatherListParagraphs(body)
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

/** Paragraphs that name their list and level, with the marker as text at their start. */
function gatherListParagraphs(body: HTMLElement) {
  let lists: Element[] = []
  for (const paragraph of body.querySelectorAll('p[style*="mso-list"]')) {
    const level = Number(/mso-list:[^;]*level(\d)/.exec(paragraph.getAttribute('style') ?? '')?.[1])
    if (!level) continue
    // Bookmarks lie in spans around both the marker and the text.
    const spans = [...paragraph.querySelectorAll('span')]
    const marker = spans.find((span) => /mso-list:\s*ignore/i.test(span.getAttribute('style') ?? ''))
    const [, number] = /^\W*(\d+|\w)[.)]/.exec(marker?.textContent.trim() ?? '') ?? []
    marker?.remove()

    if (paragraph.previousElementSibling !== lists[0]) lists = []
    lists.length = Math.min(lists.length, level)
    const kind = number === undefined ? 'ul' : 'ol'
    if (lists.length < level || lists.at(-1)?.localName !== kind) {
      const list = body.ownerDocument.createElement(kind)
      if (Number(number) > 1) list.setAttribute('start', String(number))
      if (lists.length === level) lists.pop()
      const item = lists.at(-1)?.lastElementChild
      if (item) item.append(list)
      else paragraph.before(list)
      lists.push(list)
    }
    const item = body.ownerDocument.createElement('li')
    appendAll(item, paragraph.childNodes)
    lists.at(-1)?.append(item)
    paragraph.remove()
  }
}
