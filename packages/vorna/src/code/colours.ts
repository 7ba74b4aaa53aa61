/** Code as a grammar reads it, and how that looks in the page. */
import type { TokenStream } from 'prismjs'
import { CLASS_NAMES } from '../config'
import type { IHighlight } from '../types'
import type { Highlighter } from './highlighter'

/** What a piece of code is, such as a string in an attribute in a tag. */
interface IKind {
  className: string
  outer: IKind | null
  /** The names of all classes around it and its own. */
  path: string
}

/** Code of one kind. The runs of a text cover it without gaps. */
export interface ICodeRun {
  length: number
  kind: IKind | null
}

export function readColours(highlighter: Highlighter, code: string, language: string): ICodeRun[] {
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
  const runs: ICodeRun[] = []
  addRuns(runs, reading.tokens, null)
  // Nothing may be missing in the page, whatever a grammar does.
  return lengthOf(runs) === code.length ? runs : plainRuns(code)
}

export const plainRuns = ({ length }: string): ICodeRun[] => [{ length, kind: null }]

const lengthOf = (runs: readonly ICodeRun[]) => runs.reduce((sum, { length }) => sum + length, 0)

function addRuns(runs: ICodeRun[], tokens: TokenStream, outer: IKind | null) {
  if (typeof tokens === 'string') {
    const last = runs.at(-1)
    if (last?.kind === outer) last.length += tokens.length
    else if (tokens) runs.push({ length: tokens.length, kind: outer })
  } else if (Array.isArray(tokens)) {
    for (const token of tokens) addRuns(runs, token, outer)
  } else {
    const { type, alias = [], content } = tokens
    const className = ['token', type, ...[alias].flat()].join(' ')
    addRuns(runs, content, { className, outer, path: `${outer?.path ?? ''}/${className}` })
  }
}

/** The runs of consecutive pieces of the text. */
export function divideRuns(runs: readonly ICodeRun[], lengths: readonly number[]): ICodeRun[][] {
  let index = 0
  let used = 0
  return lengths.map((length) => {
    const own: ICodeRun[] = []
    for (let left = length; left > 0; ) {
      const run = runs[index]
      if (!run) break
      const taken = Math.min(left, run.length - used)
      const last = own.at(-1)
      if (last?.kind === run.kind) last.length += taken
      else if (taken > 0) own.push({ length: taken, kind: run.kind })
      left -= taken
      used += taken
      if (used === run.length) [index, used] = [index + 1, 0]
    }
    return own
  })
}

/** The outermost piece of code that a run belongs to. */
export function outermost(run: { kind: IKind | null } | undefined): IKind | null {
  let kind = run?.kind ?? null
  while (kind?.outer) kind = kind.outer
  return kind
}

/** Text that looks the same from end to end. */
interface IStretch {
  text: string
  kind: IKind | null
  /** The class of its highlight, or none. */
  mark: string
}

/** One node of the page. Those with equal keys look the same. */
export interface IPiece {
  key: string
  text: string
  paint(): Node
}

/** What shows a text, side by side. The runs may go on behind it. */
export function codePieces(text: string, runs: readonly ICodeRun[], highlights: readonly IHighlight[] = []): IPiece[] {
  const pieces: IPiece[] = []
  const stretches = stretchesOf(text, runs, highlights)
  for (let start = 0, end = 0; start < stretches.length; start = end) {
    const kind = outermost(stretches[start])
    do end++
    while (kind && end < stretches.length && outermost(stretches[end]) === kind)
    const own = stretches.slice(start, end)
    const key = own.map(({ text, kind, mark }) => `${kind?.path ?? ''}\n${mark}\n${text}`).join('\n')
    pieces.push({ key, text: own.map(({ text }) => text).join(''), paint: () => paint(own) })
  }
  return pieces
}

function stretchesOf(text: string, runs: readonly ICodeRun[], highlights: readonly IHighlight[]): IStretch[] {
  const stretches: IStretch[] = []
  let at = 0
  const addUpTo = (end: number, kind: IKind | null, mark: string) => {
    if (end > at) stretches.push({ text: text.slice(at, end), kind, mark })
    at = Math.max(at, end)
  }
  for (const { length, kind } of runs) {
    const runEnd = Math.min(at + length, text.length)
    for (const { start, end, active } of highlights) {
      if (end <= at || start >= runEnd) continue
      addUpTo(start, kind, '')
      addUpTo(Math.min(end, runEnd), kind, active ? CLASS_NAMES.VN_HIGHLIGHT : CLASS_NAMES.VN_SELECTION)
    }
    addUpTo(runEnd, kind, '')
  }
  return stretches
}

/** Nests the elements as the kinds are. There is one around all if there is any. */
function paint(stretches: readonly IStretch[]): Node {
  const root = document.createDocumentFragment()
  const open: Array<{ kind: IKind; element: Element }> = []
  for (const { text, kind, mark } of stretches) {
    const kinds: IKind[] = []
    for (let each = kind; each; each = each.outer) kinds.unshift(each)
    const shared = open.findIndex(({ kind }, depth) => kind !== kinds[depth])
    if (shared >= 0) open.length = shared
    for (const kind of kinds.slice(open.length)) {
      const element = createSpan(kind.className)
      ;(open.at(-1)?.element ?? root).append(element)
      open.push({ kind, element })
    }
    ;(open.at(-1)?.element ?? root).append(mark ? createSpan(mark, text) : text)
  }
  return root.firstChild ?? root
}

export function createSpan(className: string, text = ''): HTMLElement {
  const element = document.createElement('span')
  element.className = className
  if (text) element.append(text)
  return element
}
