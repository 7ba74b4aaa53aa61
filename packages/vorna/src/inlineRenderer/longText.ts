import { getTextContent, PREVIEW_CLASSES } from '../selection/dom'
import type { IInlineToken } from '../types'
import { findScrollContainer } from '../utils/dom'
import { firstIndex } from '../utils/firstIndex'
import { sameEnds } from '../utils/ranges'
import { arrange, morph } from './morph'
import { finishLater } from './opening'
import { movePlaces } from './places'
import { cutRuns, looksSame } from './runs'

/** Runs beside those that are near are drawn with them: what is drawn is shorter than its source and lets others in. */
const BESIDE = 3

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
  /** It shows the caret's syntax or what was searched for, and is drawn anew each time. */
  isMarked: boolean
}

const runs = new WeakMap<Element, { run: IRun; text: LongText }>()
let observer: IntersectionObserver | null = null

/** A little before they can be seen. The elements of a document scroll inside the page. */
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
      for (const text of changed) text.drawNear()
    },
    { rootMargin: '20%', scrollMargin: '20%' },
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
  #isScrolling = false
  /** The offset up to which the text is laid out; see `opening`. What follows is there, but hidden. */
  #end: number
  readonly #rest = document.createElement('span')

  constructor(
    private readonly element: HTMLElement,
    /** Runs have come near that are to be drawn. */
    private readonly onNear: () => void,
    end = Number.POSITIVE_INFINITY,
  ) {
    this.#end = end
    this.#rest.hidden = true
    if (end < Number.POSITIVE_INFINITY) finishLater(this)
  }

  get end(): number {
    return this.#end
  }

  /** Goes on until the text reaches a line of the window. */
  fill(bottom: number) {
    while (Number.isFinite(this.#end) && this.#rest.isConnected) {
      const box = this.element.getBoundingClientRect()
      if (box.height === 0 || box.bottom >= bottom) return
      this.#end *= Math.min(Math.max((1.1 * (bottom - box.top)) / box.height, 1.3), 4)
      this.onNear()
    }
  }

  /** Answers whether all of the text is to be drawn now, since a place is needed that was not laid out. */
  reach(offset: number): boolean {
    if (this.#end === Number.POSITIVE_INFINITY || offset < this.#end) return false
    this.#end = Number.POSITIVE_INFINITY
    return true
  }

  finish() {
    if (this.reach(Number.POSITIVE_INFINITY) && this.element.isConnected) this.onNear()
  }

  /** What is left behind stays as it is until the next key or click: a window that moves is not to be moved. */
  drawNear() {
    this.#isScrolling = true
    this.onNear()
    this.#isScrolling = false
  }

  /** `isWanted` tells what must be drawn wherever it is: where the caret is, for one. */
  show(
    text: string,
    all: readonly IInlineToken[],
    draw: (tokens: readonly IInlineToken[]) => DocumentFragment,
    isWanted: (token: IInlineToken) => boolean,
  ) {
    const tokens =
      this.#end < text.length
        ? all.slice(
            0,
            firstIndex(all, ({ range }) => range.start >= this.#end),
          )
        : all
    this.#rest.textContent = text.slice(tokens.at(-1)?.range.end)
    this.#arrange(tokens)
    // The browser's work at each key grows with the elements of a text. But to take away a few would move lines, bring
    // others near and so begin again.
    const left = this.#runs.filter(({ isNear, element }) => !isNear && element.firstElementChild)
    const isTidying = !this.#isScrolling && left.length > 4 * BESIDE
    // The source above the window is longer than what showed there, and would push the lines away under the pointer.
    const inView = isTidying ? this.#runs.find(({ isNear, isStale }) => isNear && !isStale)?.element : undefined
    const before = inView?.getClientRects()[0]?.top
    for (const [index, run] of this.#runs.entries()) {
      const own = tokens.slice(run.start, run.end)
      const offset = own[0]?.range.start ?? 0
      const source = text.slice(offset, own.at(-1)?.range.end)
      const isShown = getTextContent(run.element, PREVIEW_CLASSES) === source
      const isSought = own.some(isWanted)
      const isNear = this.#runs.slice(Math.max(index - BESIDE, 0), index + BESIDE + 1).some((each) => each.isNear)
      if (isNear || isSought) {
        const isMarked = isSought || own.some(({ highlights = [] }) => highlights.length > 0)
        const isSame = isShown && !run.isStale && !run.isMarked && !isMarked
        const { dataset } = run.element
        if (!isSame) morph(run.element, draw(own))
        else if (dataset.start !== String(offset)) movePlaces(run.element, 0, offset - Number(dataset.start))
        dataset.start = String(offset)
        Object.assign(run, { isStale: false, isMarked })
      } else if (!isShown || (isTidying && run.element.firstElementChild)) {
        run.element.textContent = source
        run.isStale = true
      } else if (run.isMarked) {
        run.isStale = true
      }
    }
    const after = inView?.getClientRects()[0]?.top
    if (before !== undefined && after !== undefined && Math.abs(after - before) > 1)
      findScrollContainer(this.element).scrollTop += (after - before) / this.element.currentCSSZoom
  }

  /** Something that the text names looks otherwise now. */
  renew() {
    for (const run of this.#runs) run.isStale = true
  }

  /** Divides the tokens anew where they have changed, and puts the elements into the page. */
  #arrange(tokens: readonly IInlineToken[]) {
    const before = this.#tokens
    const { start, end } = sameEnds(before, tokens, looksSame)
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
    const fresh = cutRuns(tokens, from, to).map(([start, end], index) => {
      const run = free[index] ?? this.#newRun()
      const isOpening =
        this.#end < Number.POSITIVE_INFINITY || (isFirst && (tokens[start]?.range.start ?? 0) < FIRST_CHARACTERS)
      return Object.assign(run, { start, end, isStale: true, isNear: run.isNear || isNear || isOpening })
    })
    // The list itself becomes that of the next text.
    this.#tokens = [...tokens]
    this.#runs = [...head, ...fresh, ...tail]
    const elements = this.#runs.map(({ element }) => element)
    arrange(this.element, this.#rest.hasChildNodes() ? [...elements, this.#rest] : elements)
  }

  #newRun(): IRun {
    const element = document.createElement('span')
    element.className = 'vn-run'
    const run: IRun = { element, start: 0, end: 0, isNear: false, isStale: true, isMarked: false }
    runs.set(element, { run, text: this })
    observer ??= startObserver()
    observer.observe(element)
    return run
  }
}
