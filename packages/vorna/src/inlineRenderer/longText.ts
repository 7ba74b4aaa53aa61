import { getTextContent, PREVIEW_CLASSES } from '../selection/dom'
import type { IInlineToken } from '../types'
import { arrange, morph } from './morph'

/** Texts with more than two runs of that many tokens are drawn in runs. */
export const RUN_LENGTH = { tokens: 100 }
/** Characters that fill the window before anything is known about it. */
const FIRST_CHARACTERS = 4000

/** Some tokens that stand side by side, in an element of their own. */
interface IRun {
  element: HTMLElement
  /** The place of its first token among all, and of the first behind it. */
  start: number
  end: number
  isNear: boolean
  /** Its nodes are not those that its tokens would give now. */
  isStale: boolean
}

const runs = new WeakMap<Element, { run: IRun; text: LongText }>()
let observer: IntersectionObserver | null = null

/** As in diagrams: the elements of a document scroll inside the page. */
function startObserver(): IntersectionObserver {
  return new IntersectionObserver(
    (entries) => {
      const changed = new Set<LongText>()
      for (const { target, isIntersecting } of entries) {
        const known = runs.get(target)
        if (!known) continue
        known.run.isNear = isIntersecting
        if (isIntersecting && known.run.isStale) changed.add(known.text)
      }
      for (const text of changed) text.onNear()
    },
    { rootMargin: '50%', scrollMargin: '50%' },
  )
}

/**
 * A text of very many pieces, such as a log without empty lines. The browser's layout of a line grows with the square
 * of the elements that stand side by side in it, so some hundred pieces each stand in an element of their own. Far from
 * the window that shows their source: the text is the same, character for character.
 */
export class LongText {
  #tokens: readonly IInlineToken[] = []
  #runs: readonly IRun[] = []

  constructor(
    private readonly element: HTMLElement,
    /** Runs have come near that are to be drawn. */
    readonly onNear: () => void,
  ) {}

  /** `isWanted` tells what must be drawn wherever it is: where the caret is, for one. */
  show(
    text: string,
    tokens: readonly IInlineToken[],
    draw: (tokens: readonly IInlineToken[]) => DocumentFragment,
    isWanted: (token: IInlineToken) => boolean,
  ) {
    this.#arrange(tokens)
    for (const run of this.#runs) {
      const own = tokens.slice(run.start, run.end)
      if (run.isNear || own.some(isWanted)) {
        morph(run.element, draw(own))
        run.isStale = false
        continue
      }
      run.isStale = true
      const source = text.slice(own[0]?.range.start, own.at(-1)?.range.end)
      if (getTextContent(run.element, PREVIEW_CLASSES) !== source) run.element.textContent = source
    }
  }

  /** Divides the tokens anew where they have changed, and puts the elements into the page. */
  #arrange(tokens: readonly IInlineToken[]) {
    const before = this.#tokens
    const length = Math.min(before.length, tokens.length)
    let start = 0
    while (start < length && isSame(before[start], tokens[start])) start++
    let end = 0
    while (end < length - start && isSame(before[before.length - 1 - end], tokens[tokens.length - 1 - end])) end++

    const growth = tokens.length - before.length
    const first = this.#runs.findIndex((run) => run.end > start)
    const head = first < 0 ? this.#runs : this.#runs.slice(0, first)
    const rest = this.#runs.slice(head.length)
    const next = rest.findIndex((run) => run.start >= before.length - end)
    const free = next < 0 ? rest : rest.slice(0, next)
    const tail = rest.slice(free.length)
    for (const run of tail) {
      run.start += growth
      run.end += growth
    }
    const from = head.at(-1)?.end ?? 0
    const to = tail[0]?.start ?? tokens.length
    const isFirst = this.#runs.length === 0
    const isNear = free.some((run) => run.isNear)
    const fresh = cut(tokens, from, to).map(([start, end], index) => {
      const run = free[index] ?? this.#newRun()
      const isOpening = isFirst && (tokens[start]?.range.start ?? 0) < FIRST_CHARACTERS
      return Object.assign(run, { start, end, isNear: run.isNear || isNear || isOpening })
    })
    this.#tokens = tokens
    this.#runs = [...head, ...fresh, ...tail]
    arrange(
      this.element,
      this.#runs.map(({ element }) => element),
    )
  }

  #newRun(): IRun {
    const element = document.createElement('span')
    element.className = 'vn-run'
    const run: IRun = { element, start: 0, end: 0, isNear: false, isStale: true }
    runs.set(element, { run, text: this })
    observer ??= startObserver()
    observer.observe(element)
    return run
  }
}

const isSame = (a: IInlineToken | undefined, b: IInlineToken | undefined) => a?.type === b?.type && a?.raw === b?.raw

const isLineBreak = (token: IInlineToken | undefined) => token?.type.endsWith('_line_break') ?? false

/** Behind a line break if there is one. */
function cut(tokens: readonly IInlineToken[], from: number, to: number): Array<[start: number, end: number]> {
  const pieces: Array<[number, number]> = []
  let start = from
  while (to - start > 2 * RUN_LENGTH.tokens) {
    let end = start + RUN_LENGTH.tokens
    while (end < start + 2 * RUN_LENGTH.tokens && !isLineBreak(tokens[end - 1])) end++
    if (!isLineBreak(tokens[end - 1])) end = start + RUN_LENGTH.tokens
    pieces.push([start, end])
    start = end
  }
  if (start < to) pieces.push([start, to])
  return pieces
}
