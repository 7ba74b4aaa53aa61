/** Code as a grammar reads it, and how that looks in the page. */
import type { TokenStream } from 'prismjs'
import { CLASS_NAMES } from '../config'
import type { IHighlight } from '../types'
import type { Highlighter } from './highlighter'

/** What a piece of code is, such as a string in an attribute in a tag. */
export interface IKind {
  className: string
  outer: IKind | null
}

/** Code of one kind. The runs of a text cover it without gaps. */
export interface IRun {
  length: number
  kind: IKind | null
}

export function readRuns(highlighter: Highlighter, code: string, language: string): IRun[] {
  const grammar = highlighter.languages[language]
  if (!grammar) return plainRuns(code)
  // Some grammars do part of their work in these hooks.
  const reading: { code: string; language: string; grammar: typeof grammar; tokens?: TokenStream } = {
    code,
    language,
    grammar,
  }
  highlighter.hooks.run('before-tokenize', reading)
  reading.tokens = highlighter.tokenize(reading.code, reading.grammar)
  highlighter.hooks.run('after-tokenize', reading)
  const runs: IRun[] = []
  addRuns(runs, reading.tokens, null)
  // Nothing may be missing in the page, whatever a grammar does.
  return runs.reduce((sum, { length }) => sum + length, 0) === code.length ? runs : plainRuns(code)
}

export const plainRuns = ({ length }: string): IRun[] => [{ length, kind: null }]

function addRuns(runs: IRun[], tokens: TokenStream, outer: IKind | null) {
  if (typeof tokens === 'string') {
    const last = runs.at(-1)
    if (last?.kind === outer) last.length += tokens.length
    else if (tokens) runs.push({ length: tokens.length, kind: outer })
  } else if (Array.isArray(tokens)) {
    for (const token of tokens) addRuns(runs, token, outer)
  } else {
    const { type, alias = [], content } = tokens
    addRuns(runs, content, { className: ['token', type, ...[alias].flat()].join(' '), outer })
  }
}

/** The runs of consecutive pieces of the text. */
export function divideRuns(runs: readonly IRun[], lengths: readonly number[]): IRun[][] {
  let index = 0
  let used = 0
  return lengths.map((length) => {
    const piece: IRun[] = []
    for (let left = length; left > 0; ) {
      const run = runs[index]
      if (!run) break
      const taken = Math.min(left, run.length - used)
      if (taken > 0) piece.push({ length: taken, kind: run.kind })
      left -= taken
      used += taken
      if (used === run.length) [index, used] = [index + 1, 0]
    }
    return piece
  })
}

/** The outermost piece of code that a run belongs to. */
export function outermost(run: IRun | undefined): IKind | null {
  let kind = run?.kind ?? null
  while (kind?.outer) kind = kind.outer
  return kind
}

/** Elements for a text, nested as its kinds are. The runs may go on behind it. */
export function paint(text: string, runs: readonly IRun[], highlights: readonly IHighlight[]): DocumentFragment {
  const fragment = document.createDocumentFragment()
  const open: Array<{ kind: IKind; element: Element }> = []
  let start = 0
  for (const { length, kind } of runs) {
    const kinds: IKind[] = []
    for (let each = kind; each; each = each.outer) kinds.unshift(each)
    const shared = open.findIndex(({ kind }, depth) => kind !== kinds[depth])
    if (shared >= 0) open.length = shared
    for (const kind of kinds.slice(open.length)) {
      const element = document.createElement('span')
      element.className = kind.className
      ;(open.at(-1)?.element ?? fragment).append(element)
      open.push({ kind, element })
    }
    ;(open.at(-1)?.element ?? fragment).append(...mark(text, start, start + length, highlights))
    start += length
    if (start >= text.length) break
  }
  return fragment
}

function mark(text: string, from: number, to: number, highlights: readonly IHighlight[]): Array<string | Element> {
  const pieces: Array<string | Element> = []
  let at = from
  for (const { start, end, active } of highlights) {
    if (end <= at || start >= to) continue
    if (start > at) pieces.push(text.slice(at, start))
    const marked = document.createElement('span')
    marked.className = active ? CLASS_NAMES.VN_HIGHLIGHT : CLASS_NAMES.VN_SELECTION
    marked.textContent = text.slice(Math.max(at, start), Math.min(to, end))
    pieces.push(marked)
    at = Math.min(to, end)
  }
  if (at < Math.min(to, text.length)) pieces.push(text.slice(at, to))
  return pieces
}
