/** Notes of word processors and web pages: a mark in the text leads to its note, and one at the note leads back. */

import { decodeAnchor } from '../state/anchors'
import { written } from '../state/pageSigns'

/** A number, a letter or a sign, with or without brackets. */
const MARK = /^[[(\s]*(?:\p{L}?\p{N}{1,4}|\p{L}{1,3}|[*†‡§¶]{1,3})[\])\s]*$/u
const WORD = /[\p{L}\p{N}]+/u

/** Writes marks as references, and notes as the elements that are turned into definitions. */
export function mendNotes(body: HTMLElement) {
  for (const note of body.querySelectorAll<HTMLElement>('.footnote-block[data-identifier]'))
    labelNote(note, note.dataset.identifier ?? '')
  const places = new Map<string, Element>()
  for (const element of body.querySelectorAll('[id], a[name]'))
    for (const name of [element.id, element.getAttribute('name')])
      if (name && !places.has(name)) places.set(name, element)
  const linksIn = (element: Element) => [...element.querySelectorAll('a[href*="#"]')]
  const placeOf = (link: Element) =>
    places.get(decodeAnchor(link.getAttribute('href')?.replace(/^[^#]*#/, '') ?? '')) ?? null

  const names = new Map<Element, string>()
  const marks = new Map<Element, string>()
  /** Back from a note, and not on to another one, which can hold marks too. */
  const leadsBackToMark = (link: Element) => {
    const place = placeOf(link)
    if (!place || names.has(place)) return false
    return [...marks.keys()].some((mark) => place.contains(mark) || mark.contains(place))
  }
  for (const mark of linksIn(body)) {
    const target = MARK.test(mark.textContent) ? placeOf(mark) : null
    if (!target || leadsBackToMark(mark)) continue
    const note = noteAround(target, mark)
    const leadsBack = (link: Element) => {
      const place = placeOf(link)
      return place !== null && (place.contains(mark) || mark.contains(place)) && !place.contains(note)
    }
    if (!note || (!names.has(note) && !linksIn(note).some(leadsBack))) continue
    const taken = new Set(names.values())
    let name = names.get(note) ?? WORD.exec(mark.textContent)?.[0] ?? '1'
    if (!names.has(note)) for (let count = 1; taken.has(name); count++) name = String(count)
    names.set(note, name)
    marks.set(mark, name)
  }
  for (const note of names.keys()) {
    removeRuleBefore(note)
    for (const link of linksIn(note)) if (!marks.has(link) && leadsBackToMark(link)) frameOf(link).remove()
  }
  for (const [mark, name] of marks) frameOf(mark).replaceWith(written(`[^${name}]`))
  for (const [note, name] of names) {
    trimStart(note)
    writeNote(note, name)
  }
}

/** The whole of the note at the place that a mark leads to. */
function noteAround(target: Element, mark: Element): Element | null {
  let note = target.closest('li, dd, p, div, aside, td')
  if (!note || note.contains(mark)) return null
  // Several paragraphs have an element around them.
  for (let around = note.parentElement; around?.localName === 'div'; around = note.parentElement) {
    if (around.firstElementChild !== note || around.contains(mark)) break
    note = around
  }
  return note
}

/** What raises a mark, or puts brackets around it, goes with it. */
function frameOf(mark: Element): Element {
  const { parentElement: parent } = mark
  const isFrame =
    parent && /^(?:sup|span)$/.test(parent.localName) && parent.textContent.trim() === mark.textContent.trim()
  return isFrame ? frameOf(parent) : mark
}

/** The mark before the words was set off from them, often by a space that does not break. */
function trimStart(note: Element) {
  const texts = note.ownerDocument.createTreeWalker(note, NodeFilter.SHOW_TEXT)
  while (texts.nextNode()) {
    const text = texts.currentNode as Text
    text.data = text.data.trimStart()
    if (text.data) return
  }
}

/** The short line that parts the notes from the text on a sheet. */
function removeRuleBefore(note: Element) {
  const { previousElementSibling: before } = note
  if (before?.localName === 'hr') before.remove()
}

/** Such a label is text. That the lines below belong to it, the converter sees by the element. */
function labelNote(note: Element, name: string) {
  const first = note.firstElementChild
  const place = first?.localName === 'p' && !first.previousSibling?.textContent?.trim() ? first : note
  place.prepend(written(`[^${name}]: `))
}

function writeNote(note: Element, name: string) {
  const written = note.ownerDocument.createElement('div')
  written.className = 'footnote-block'
  written.append(...(note.localName === 'p' ? [note.cloneNode(true)] : note.childNodes))
  labelNote(written, name)
  const list = note.localName === 'li' ? note.parentElement : null
  if (!list) {
    note.replaceWith(written)
    return
  }
  list.before(written)
  note.remove()
  if (!list.firstElementChild) list.remove()
}
