import { debounce } from 'es-toolkit'
import { arrange, morph } from '../inlineRenderer/morph'
import { spellOutPairs } from '../inlineRenderer/renderers/rubyPair'
import { getTextContent, PREVIEW_CLASSES } from '../selection/dom'
import { letterAt, topOfLetter } from '../selection/readLetter'
import type { IInlineToken } from '../types'
import { findScrollContainer } from '../utils/dom'
import { firstIndex } from '../utils/firstIndex'
import { type IChange, sameEnds } from '../utils/ranges'
import {
  alignRuns,
  BESIDE,
  copyColumn,
  drawRunsWith,
  enterFlow,
  isFar,
  leaveFlow,
  retextFar,
  revealWindow,
} from './farRuns'
import { finishLater } from './opening'
import { copyPlace, placeRun } from './places'
import { cutRuns, looksSame, RUN_LENGTH, weighAll } from './runs'

/** Characters that fill the window before anything is known about it. */
const FIRST_CHARACTERS = 4000
/** Runs that are drawn beside those that somebody has scrolled to: to draw one costs nearly as much as several. */
const AHEAD = 3
/** Runs beside the caret's, which it may reach with the next key. */
const AROUND_CARET = 2
/** Of the window's height. What is drawn beyond it costs the browser as much at each key as what is seen. */
const MARGIN = 0.02
/** Milliseconds after which somebody who scrolled has come to rest. */
const REST = 100

/** What waits for a picture or formula, which then comes to one place only, and what looks as a definition says. */
const CHANGING =
  '.vn-image-loading, .vn-image-fail, .vn-math-render:empty, .vn-inline-image[data-raw$="]"], .vn-reference-link'

/** Some tokens that stand side by side, in an element of their own. */
interface ITokenRun {
  element: HTMLElement
  /** The place of its first token among all, and of the first behind it. */
  start: number
  end: number
  isNear: boolean
  /** Its nodes are not those that its tokens would give now. */
  isStale: boolean
  /** It shows the caret's syntax or what was searched for, and is drawn anew each time. */
  isMarked: boolean
  /** It was drawn as what ends the text, and is so wherever the window is. */
  isLast: boolean
  /** What its nodes were drawn from. */
  drawn: readonly IInlineToken[]
}

const runs = new WeakMap<Element, { run: ITokenRun; text: LongText }>()

/** The texts that were drawn last: half of one may go on in another, or come back from there. */
let latest: ReadonlyArray<WeakRef<LongText>> = []
const MAX_LATEST = 3
let observer: IntersectionObserver | null = null

/** A little before they can be seen. The elements of a document scroll inside the page. */
function startObserver(): IntersectionObserver {
  // The observer alone would tell of them only after their source has been seen for a frame.
  document.addEventListener('scroll', () => revealWindow(document), { capture: true, passive: true })
  return new IntersectionObserver(
    (entries) => {
      const changed = new Set<LongText>()
      const moved = new Set<LongText>()
      for (const { target, isIntersecting } of entries) {
        const known = runs.get(target)
        if (!known) continue
        known.run.isNear = isIntersecting
        moved.add(known.text)
        if (isIntersecting && known.run.isStale) changed.add(known.text)
      }
      for (const text of changed) {
        text.drawAhead()
        revealWindow(text.element)
      }
      for (const text of moved) text.leaveSoon()
    },
    { rootMargin: `0% 0% ${100 * MARGIN}%`, scrollMargin: `0% 0% ${100 * MARGIN}%` },
  )
}

/**
 * A text of very many pieces, such as a log without empty lines. The browser's layout of a line grows with the square
 * of the elements that stand side by side in it, so some hundred pieces each stand in an element of their own. Far from
 * the window that shows their source: the text is the same, character for character.
 */
export class LongText {
  #tokens: readonly IInlineToken[] = []
  #runs: readonly ITokenRun[] = []
  /** Those that left the text last. */
  #gone: readonly ITokenRun[] = []
  /** The offset up to which the text is laid out; see `opening`. What follows is there, but hidden. */
  #end: number
  readonly #rest = document.createElement('span')
  #beside = BESIDE

  constructor(
    readonly element: HTMLElement,
    /** Runs have come near that are to be drawn. */
    readonly drawNear: () => void,
    private readonly isComposed: () => boolean,
    /** Tells of the tokens beside a place which one is likely to reach the edge of the window. */
    private readonly fillsHalf: () => (token: IInlineToken) => boolean,
    end = Number.POSITIVE_INFINITY,
  ) {
    this.#end = end
    this.#rest.hidden = true
    if (end < Number.POSITIVE_INFINITY) finishLater(this)
    drawRunsWith(element, (wanted) => this.#reveal(wanted))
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
      this.drawNear()
    }
  }

  /** Answers whether all of the text is to be drawn now, since a place is needed that was not laid out. */
  reach(offset: number): boolean {
    if (this.#end === Number.POSITIVE_INFINITY || offset < this.#end) return false
    this.#end = Number.POSITIVE_INFINITY
    return true
  }

  finish() {
    if (this.reach(Number.POSITIVE_INFINITY) && this.element.isConnected) this.drawNear()
  }

  /**
   * `marked` are the places of the tokens that look otherwise than without a caret, and `wanted` those of them that must
   * be drawn wherever they are: where the caret is, for one.
   */
  show(
    text: string,
    all: readonly IInlineToken[],
    draw: (tokens: readonly IInlineToken[]) => DocumentFragment,
    marked: readonly number[],
    wanted: readonly number[],
  ) {
    const tokens =
      this.#end < text.length
        ? all.slice(
            0,
            firstIndex(all, ({ range }) => range.start >= this.#end),
          )
        : all
    this.#rest.textContent = text.slice(tokens.at(-1)?.range.end)
    this.#follow(text, tokens)
    const elements = this.#runs.map(({ element }) => element)
    arrange(this.element, this.#rest.hasChildNodes() ? [...elements, this.#rest] : elements)
    const holds = ({ start, end }: ITokenRun, places: readonly number[]) =>
      places.some((place) => start <= place && place < end)
    const sought = this.#runs.map((run) => holds(run, wanted))
    const isNear = this.#runs.map((run) => run.isNear)
    // A key moves nothing above the window.
    const above = this.#beside > BESIDE ? this.#beside : 0
    const around = Math.max(this.#beside, AROUND_CARET)
    const isDrawn = this.#runs.map(
      (_, index) =>
        hasOne(isNear, index - this.#beside, index + above) || hasOne(sought, index - around, index + around),
    )
    this.#beside = BESIDE
    this.#fillAround(sought, isDrawn)
    for (const [index, run] of this.#runs.entries()) {
      const offset = tokens[run.start]?.range.start ?? 0
      const end = tokens[run.end - 1]?.range.end
      const source = text.slice(offset, end)
      const isShown = getTextContent(run.element, PREVIEW_CLASSES) === source
      const isLast = index === this.#runs.length - 1 && end === text.length
      if (isDrawn[index] || isLast) {
        const own = tokens.slice(run.start, run.end)
        const isMarked = holds(run, marked) || own.some(({ highlights = [] }) => highlights.length > 0)
        const isSame = isShown && !run.isStale && !run.isMarked && !isMarked && run.isLast === isLast
        enterFlow(run.element)
        if (!isSame) {
          const fresh = draw(own)
          if (run.element.dataset.syntax) spellOutPairs(fresh)
          morph(run.element, fresh)
        }
        placeRun(run.element, offset, !isSame)
        Object.assign(run, { isStale: false, isMarked, isLast, drawn: own })
      } else if (!isShown) {
        retextFar(run.element, source)
        run.isStale = true
      } else {
        placeRun(run.element, offset, false)
        if (run.isMarked || holds(run, marked)) run.isStale = true
      }
    }
    alignRuns(elements)
  }

  /**
   * A jump to what shows its source draws as much as fills the window: the rest would follow piece by piece, and the
   * page be laid out for each.
   */
  #fillAround(sought: readonly boolean[], isDrawn: boolean[]) {
    const showsSource = (run: ITokenRun) => run.isStale && !run.element.firstElementChild
    for (const index of this.#runs.keys()) {
      if (!sought[index] || !this.#runs.slice(Math.max(index - 1, 0), index + 2).some(showsSource)) continue
      for (const step of [-1, 1]) {
        const fills = this.fillsHalf()
        for (let at = index + step; ; at += step) {
          const run = this.#runs[at]
          if (!run) break
          isDrawn[at] = true
          if (this.#tokens.slice(run.start, run.end).some(fills)) break
        }
      }
    }
  }

  /** The observer only tells of them with the next frame. */
  #reveal(elements: ReadonlySet<Element>) {
    const wanted = this.#runs.filter(({ element, isNear }) => !isNear && elements.has(element))
    for (const run of wanted) run.isNear = true
    this.drawAhead()
    for (const run of wanted) run.isNear = false
  }

  drawAhead() {
    this.#beside = AHEAD
    this.steadily(this.drawNear)
    this.#beside = BESIDE
  }

  /** What comes into the flow above the window may have another height than before: what is read stays where it is. */
  steadily(change: () => void) {
    const scroller = findScrollContainer(this.element)
    const letter = letterAt(this.element, Math.max(scroller.getBoundingClientRect().top, 0))
    const before = letter && topOfLetter(letter)
    change()
    const after = letter && topOfLetter(letter)
    if (typeof before === 'number' && typeof after === 'number' && Math.abs(after - before) > 1)
      scroller.scrollTop += (after - before) / scroller.currentCSSZoom
  }

  /** Once nothing moves, the runs that are far from the window leave the flow, and what they were drawn with goes. */
  readonly leaveSoon = debounce(() => this.#leave(), REST)

  #leave() {
    if (!this.element.isConnected || this.isComposed() || this.#end < Number.POSITIVE_INFINITY) return
    const { anchorNode = null, focusNode = null } = document.getSelection() ?? {}
    const scroller = findScrollContainer(this.element).getBoundingClientRect()
    const margin = MARGIN * Math.min(scroller.height, innerHeight)
    const [start, end] = [Math.max(scroller.top, 0), Math.min(scroller.bottom, innerHeight) + margin]
    // A key moves the caret to what is beside it, also where somebody has scrolled away from it.
    const holdsCaret = this.#runs.map(({ element }) => element.contains(anchorNode) || element.contains(focusNode))
    const isSeen = this.#runs.map(({ element }) => {
      // What a jump has just drawn the observer has not told of yet.
      const { top, bottom } = element.getBoundingClientRect()
      return bottom >= start && top <= end
    })
    const left = this.#runs.filter(
      ({ element }, index) =>
        !isFar(element) &&
        index < this.#runs.length - 1 &&
        !hasOne(isSeen, index - BESIDE, index) &&
        !hasOne(holdsCaret, index - AROUND_CARET, index + AROUND_CARET),
    )
    // To put a few out each time would cost more than it brings.
    if (left.length <= 2 * BESIDE) return
    const elements = this.#runs.map(({ element }) => element)
    this.steadily(() => {
      leaveFlow(this.element, elements, new Set(left.map(({ element }) => element)))
      for (const run of left) {
        if (!run.element.firstElementChild) continue
        run.element.textContent = getTextContent(run.element, PREVIEW_CLASSES)
        run.isStale = true
      }
      alignRuns(elements)
    })
  }

  /** Something that the text names looks otherwise now. */
  renew() {
    for (const run of this.#runs) run.isStale = true
  }

  #follow(text: string, tokens: readonly IInlineToken[]) {
    const before = this.#tokens
    const same = sameEnds(before, tokens, looksSame)
    const [oldEnd, newEnd] = [before.length - same.end, tokens.length - same.end]
    if (same.start === oldEnd && oldEnd === newEnd) return
    let [start, newStart] = [same.start, same.start]
    while (start < oldEnd || newStart < newEnd) {
      const [next, newNext] = endOfChange(before, tokens, start, newStart, oldEnd) ?? [oldEnd, newEnd]
      const end = newStart + next - start
      this.#divide(text, tokens, { start: newStart, end, growth: newNext - end })
      start = next
      newStart = newNext
      while (start < oldEnd && newStart < newEnd && looksSame(before[start]!, tokens[newStart]!)) {
        start++
        newStart++
      }
    }
    // The list itself becomes that of the next text.
    this.#tokens = [...tokens]
  }

  /** Divides the tokens anew where some have changed. */
  #divide(text: string, tokens: readonly IInlineToken[], { start, end, growth }: IChange) {
    const first = this.#runs.findIndex((run) => run.end > start)
    const head = first < 0 ? this.#runs : this.#runs.slice(0, first)
    const rest = this.#runs.slice(head.length)
    const next = rest.findIndex((run) => run.start >= end)
    const free = next < 0 ? rest : rest.slice(0, next)
    const tail = rest.slice(free.length)
    for (const run of tail) {
      run.start += growth
      run.end += growth
    }
    const from = head.at(-1)?.end ?? 0
    const to = tail[0]?.start ?? (this.#runs.at(-1)?.end ?? 0) + growth
    const isFirst = this.#runs.length === 0
    const near = free.findIndex((run) => run.isNear)
    const known = this.#runsElsewhere(text, tokens, from, to)
    const cuts = cutRuns(tokens, from, known[0]?.start ?? to)
    const offsetOf = (cut = cuts.at(-1)) => tokens[cut?.[0] ?? 0]?.range.start ?? 0
    const fresh = cuts.map(([start, end], index) => {
      const run = free[index] ?? this.#newRun()
      // Half a book may have come: no more than fills the window.
      const isNear = near >= 0 && Math.abs(offsetOf(cuts[index]) - offsetOf(cuts[near])) < FIRST_CHARACTERS
      const isOpening =
        this.#end < Number.POSITIVE_INFINITY || (isFirst && (tokens[start]?.range.start ?? 0) < FIRST_CHARACTERS)
      if (!run.isNear && near >= 0) {
        // Only a guess, and of an element that it knows the observer tells no more until that comes or goes.
        observer?.unobserve(run.element)
        observer?.observe(run.element)
      }
      return Object.assign(run, { start, end, isStale: true, isNear: run.isNear || isNear || isOpening })
    })
    this.#runs = [...head, ...fresh, ...known, ...tail]
    if (free.length > cuts.length) this.#gone = free.slice(cuts.length)
    // Half a text that joins another one pulls some lines up into the window.
    if (known.length > 0) this.#beside = AHEAD
  }

  /**
   * Enter, a join and undoing either move half of a text into another one. Of what was far from the window there the
   * height is known: to lay it out takes longer than the rest of the key. What was drawn there looks the same here.
   */
  #runsElsewhere(text: string, tokens: readonly IInlineToken[], from: number, to: number): ITokenRun[] {
    const isMany = to - from > 2 * RUN_LENGTH.tokens
    if (!isMany && weighAll(tokens.slice(from, to)) <= 2 * RUN_LENGTH.tokens) return []
    const texts = latest.flatMap((known) => known.deref() ?? [])
    latest = [this, ...texts.filter((known) => known !== this)].slice(0, MAX_LATEST).map((known) => new WeakRef(known))
    for (const runs of texts.flatMap((known) => [known.#gone, known.#runs])) {
      const found: ITokenRun[] = []
      let end = to
      for (const run of runs.toReversed()) {
        const source = getTextContent(run.element, PREVIEW_CLASSES)
        // One that was never filled would fit anywhere, and bring its height along.
        if (source === '') break
        const place = (tokens[end - 1]?.range.end ?? 0) - source.length
        const start = firstIndex(tokens, ({ range }) => range.start >= place)
        if (start <= from || tokens[start]?.range.start !== place || !text.startsWith(source, place)) break
        found.unshift(this.#copyRun(run, source, tokens.slice(start, end), start))
        end = start
      }
      if (found.length > 0) return found
    }
    return []
  }

  #copyRun(run: ITokenRun, source: string, tokens: readonly IInlineToken[], start: number): ITokenRun {
    const isStale =
      run.isStale ||
      run.drawn.length !== tokens.length ||
      !run.drawn.every((token, index) => looksSame(token, tokens[index]!)) ||
      run.element.querySelector(CHANGING) !== null
    const element = run.element.cloneNode(!isStale) as HTMLElement
    if (isStale) element.textContent = source
    copyColumn(element, run.element)
    copyPlace(element, run.element)
    const { isNear, isMarked, isLast, drawn } = run
    return Object.assign(this.#newRun(element), {
      ...{ start, end: start + tokens.length, drawn },
      ...{ isNear, isStale, isMarked, isLast },
    })
  }

  #newRun(element = document.createElement('span')): ITokenRun {
    element.className = 'vn-run'
    const state = { isNear: false, isStale: true, isMarked: false, isLast: false }
    const run: ITokenRun = { element, start: 0, end: 0, ...state, drawn: [] }
    runs.set(element, { run, text: this })
    observer ??= startObserver()
    observer.observe(element)
    return run
  }
}

const hasOne = (list: readonly boolean[], from: number, to: number) =>
  list.slice(Math.max(from, 0), to + 1).includes(true)

/** More tokens are hardly new at the place of one change. */
const MOST_CHANGED = 10

/**
 * Where the tokens differ in two places far apart from those before, what stands between is the same: the text is divided
 * anew for one change after the other. Gives the ends of the first one in both lists.
 */
function endOfChange(
  before: readonly IInlineToken[],
  tokens: readonly IInlineToken[],
  start: number,
  newStart: number,
  end: number,
): [end: number, newEnd: number] | null {
  const far = 2 * RUN_LENGTH.tokens
  if (end - start <= 2 * far) return null
  const changed = tokens.slice(newStart, newStart + MOST_CHANGED)
  for (let old = start; old < start + MOST_CHANGED; old++) {
    const index = newStart + changed.indexOf(before[old]!)
    if (index >= newStart && before[old + far] === tokens[index + far]) return [old, index]
  }
  return null
}
