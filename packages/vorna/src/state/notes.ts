import { FORMATTED_BLOCKS } from '../block/kinds'
import { labelKey } from '../inlineRenderer/tokenizer'
import type { IBlockState, IFootnoteState } from '../types'

/** A reference, or what only looks like one: in code, or behind a backslash. */
const REFERENCE = /(`+)(?!`)[\s\S]*?[^`]\1(?!`)|\\[\s\S]|\[\^([^^[\]\s]+)\]/g

interface INote {
  identifier: string
  name: string
}

/**
 * Joined chapters can each have a note "1", of which other programs keep one. Here every note gets a name of its own,
 * and none that is taken elsewhere; each reference goes along with the nearest note behind it.
 */
export function separateNotes(states: IBlockState[], taken: ReadonlySet<string> = new Set()): IBlockState[] {
  const notes = nameNotes(listNotes(states), taken)
  if (notes.length === 0) return states
  let passed = 0

  const renameIn = (text: string, from: number) =>
    text.replace(REFERENCE, (written, _code, identifier?: string) => {
      const isIt = (note: INote) => labelKey(note.identifier) === labelKey(identifier ?? '')
      const note = identifier && (notes.slice(from).find(isIt) ?? notes.findLast(isIt))
      return note ? `[^${note.name}]` : written
    })
  /** What a note refers to can stand before it among the notes of its chapter, which begin at `chapter`. */
  const visit = (siblings: readonly IBlockState[], chapter?: number): IBlockState[] => {
    let run = passed
    return siblings.map((state) => {
      if (state.name === 'footnote') {
        const identifier = notes[passed++]?.name ?? state.meta.identifier
        return { ...state, meta: { identifier }, children: visit(state.children, chapter ?? run) }
      }
      const renamed =
        'children' in state
          ? Object.assign({}, state, { children: visit(state.children, chapter) })
          : FORMATTED_BLOCKS.has(state.name)
            ? { ...state, text: renameIn(state.text, chapter ?? passed) }
            : state
      run = passed
      return renamed
    })
  }
  return visit(states)
}

/** Those that stand for several notes in the same document. */
export function sharedNames(states: readonly IBlockState[]): string[] {
  const names = listNotes(states)
  return [...new Set(names.filter((name, index) => names.indexOf(name) < index))]
}

/**
 * Word processors have no notes in notes. What only a note refers to stands there in brackets, and a note of the text
 * is named by its number. So is one that was cited before, where references do not share their note. They leave out what
 * nothing refers to: it becomes a part of the text.
 */
export function foldInnerNotes(given: IBlockState[], areShared: boolean): IBlockState[] {
  const states = freeLoneNotes(given)
  const notes = new Map(listFootnotes(states).map((note) => [note.meta.identifier, note]))
  /** The number of the note in which each is to be read. */
  const places = new Map<string, number>()
  for (const identifier of referencesIn(states))
    if (notes.has(identifier) && !places.has(identifier)) places.set(identifier, places.size + 1)

  const foldIn = (text: string, number: number) =>
    text.replace(REFERENCE, (written, _code, identifier: string | undefined, offset: number) => {
      const note = notes.get(identifier ?? '')
      if (!note || identifier === undefined) return written
      const place = places.get(identifier)
      if (place !== undefined) return `<sup>${place}</sup>`
      places.set(identifier, number)
      const words = wordsOf(fold(note.children, number))
      return words && `${/\s/.test(text.charAt(offset - 1)) ? '' : ' '}(${words})`
    })
  const fold = (blocks: readonly IBlockState[], number: number): IBlockState[] =>
    blocks.map((state) => {
      if ('children' in state) return Object.assign({}, state, { children: fold(state.children, number) })
      return FORMATTED_BLOCKS.has(state.name) ? { ...state, text: foldIn(state.text, number) } : state
    })
  const folded = new Map([...places].map(([name, number]) => [name, fold(notes.get(name)?.children ?? [], number)]))

  const cited = new Set<string>()
  const citeOnce = (text: string) =>
    text.replace(REFERENCE, (written, _code, identifier?: string) => {
      if (!identifier || !notes.has(identifier)) return written
      if (cited.has(identifier)) return `<sup>${places.get(identifier)}</sup>`
      cited.add(identifier)
      return written
    })
  const visit = (siblings: readonly IBlockState[]): IBlockState[] =>
    siblings.map((state) => {
      if (state.name === 'footnote') return { ...state, children: folded.get(state.meta.identifier) ?? state.children }
      if ('children' in state) return Object.assign({}, state, { children: visit(state.children) })
      return areShared || !FORMATTED_BLOCKS.has(state.name) ? state : { ...state, text: citeOnce(state.text) }
    })
  return visit(states)
}

/** Notes to which no way leads from the text give their words to it, and those that only these refer to stay notes. */
function freeLoneNotes(states: IBlockState[]): IBlockState[] {
  const notes = listFootnotes(states)
  const reached = new Set<string>()
  const reach = (blocks: readonly IBlockState[]) => {
    for (const identifier of referencesIn(blocks)) {
      if (reached.has(identifier)) continue
      reached.add(identifier)
      for (const note of notes) if (note.meta.identifier === identifier) reach(note.children)
    }
  }
  reach(states)
  const lone = new Set<IBlockState>()
  for (const note of notes) {
    if (reached.has(note.meta.identifier)) continue
    lone.add(note)
    reach(note.children)
  }
  const visit = (siblings: readonly IBlockState[]): IBlockState[] =>
    siblings.flatMap((state) => {
      if (!('children' in state)) return state
      const children = visit(state.children)
      return lone.has(state) ? children : Object.assign({}, state, { children })
    })
  return lone.size === 0 ? states : visit(states)
}

const listFootnotes = (states: readonly IBlockState[]): IFootnoteState[] =>
  states.flatMap((state) => {
    const inner = 'children' in state ? listFootnotes(state.children) : []
    return state.name === 'footnote' ? [state, ...inner] : inner
  })

/** Those outside the notes, in their order. */
const referencesIn = (states: readonly IBlockState[]): string[] =>
  states
    .flatMap((state) => {
      if (state.name === 'footnote') return []
      if ('children' in state) return referencesIn(state.children)
      if (!FORMATTED_BLOCKS.has(state.name)) return []
      return Array.from(state.text.matchAll(REFERENCE), ([, , identifier]) => identifier ?? [])
    })
    .flat()

const wordsOf = (states: readonly IBlockState[]): string =>
  states
    .map((state) => ('children' in state ? wordsOf(state.children) : state.text))
    .filter(Boolean)
    .join(' ')

export function listNotes(states: readonly IBlockState[]): string[] {
  return listFootnotes(states).map(({ meta }) => meta.identifier)
}

function nameNotes(identifiers: readonly string[], taken: ReadonlySet<string>): INote[] {
  const used = new Set([...taken].map(labelKey))
  const known = new Set([...used, ...identifiers.map(labelKey)])
  return identifiers.map((identifier) => {
    let name = identifier
    for (let count = 2; used.has(labelKey(name)); count++) {
      const next = `${identifier}-${count}`
      if (!known.has(labelKey(next))) name = next
    }
    used.add(labelKey(name))
    known.add(labelKey(name))
    return { identifier, name }
  })
}
