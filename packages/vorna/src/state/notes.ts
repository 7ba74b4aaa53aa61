import { FORMATTED_BLOCKS } from '../block/kinds'
import type { IBlockState } from '../types'

/** A reference, or what only looks like one: in code, or behind a backslash. */
const REFERENCE = /(`+)(?!`)[\s\S]*?[^`]\1(?!`)|\\[\s\S]|\[\^([^^[\]\s]+)\](?!:)/g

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
  if (notes.every(({ identifier, name }) => identifier === name)) return states
  let passed = 0

  const renameIn = (text: string, from: number) =>
    text.replace(REFERENCE, (written, _code, identifier?: string) => {
      const isIt = (note: INote) => note.identifier === identifier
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

export function listNotes(states: readonly IBlockState[]): string[] {
  return states.flatMap((state) => {
    const inner = 'children' in state ? listNotes(state.children) : []
    return state.name === 'footnote' ? [state.meta.identifier, ...inner] : inner
  })
}

function nameNotes(identifiers: readonly string[], taken: ReadonlySet<string>): INote[] {
  const used = new Set(taken)
  const known = new Set([...taken, ...identifiers])
  return identifiers.map((identifier) => {
    let name = identifier
    for (let count = 2; used.has(name); count++) {
      const next = `${identifier}-${count}`
      if (!known.has(next)) name = next
    }
    used.add(name)
    known.add(name)
    return { identifier, name }
  })
}
