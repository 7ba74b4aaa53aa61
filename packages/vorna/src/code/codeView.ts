import { CLASS_NAMES } from '../config'
import { arrange } from '../inlineRenderer/morph'
import type { IHighlight } from '../types'
import { elementOf } from '../utils'
import { CodeParts, type ICodePart } from './codeParts'
import { codePieces, createSpan, type IPiece, plainRuns, readColours } from './colours'
import { highlighter } from './highlighter'

/** An element with some dozen lines. */
export interface ICodeLines {
  readonly element: HTMLElement
  part: ICodePart
  highlights: readonly IHighlight[]
  isLast: boolean
  /** Near the window. */
  isNear: boolean
  /** So far from it that the browser knows nothing of the text; see `FAR`. */
  isFar: boolean
  /** The element does not show all of this yet. */
  isStale: boolean
  /** What its nodes were made for. */
  shown: readonly IPiece[]
  /** All of the text in them, unless somebody has typed there since. */
  text: string | null
}

/** Parts of a text so long that to lay all of it out takes seconds. */
const MANY = 100
/** Parts at both ends that fill a window before anything is known about it. */
const ENDS = 4
const FAR = 'vn-far-lines'
/** Within this share of the window's height around it, the browser itself decides what it lays out. */
const MARGIN = '200%'

const linesOf = new WeakMap<Element, ICodeLines>()
let observer: IntersectionObserver | null = null

/**
 * The browser lays out and reads all that is selected, however far from the window. Of long code that is too much, so
 * what is far is hidden from it altogether. Both ends stay: there selections end that hold everything.
 */
function startObserver(): IntersectionObserver {
  return new IntersectionObserver(
    (entries) => {
      const { anchorNode = null, focusNode = null } = document.getSelection() ?? {}
      const kept = new Set<Element>([...linesAround(anchorNode), ...linesAround(focusNode)])
      for (const { target, isIntersecting } of entries) {
        const isInside = target.previousSibling !== null && target.nextSibling !== null
        setFar(target, !isIntersecting && isInside && !kept.has(target))
      }
    },
    { rootMargin: MARGIN, scrollMargin: MARGIN },
  )
}

function setFar(element: Element, isFar: boolean) {
  const lines = linesOf.get(element)
  if (!lines || lines.isFar === isFar) return
  element.classList.toggle(FAR, isFar)
  Object.assign(lines, { isFar, isStale: true, text: null })
  show(lines)
}

/** The lines that hold a node, and those beside them: from a caret the browser goes on to the next text that it knows. */
function linesAround(node: Node | null): HTMLElement[] {
  const element = elementOf(node)?.closest('.vn-code-lines')
  const around = element ? [element.previousElementSibling, element, element.nextElementSibling] : []
  return around.filter((each) => each instanceof HTMLElement)
}

/** For whoever sets a caret. */
export function showLinesAround(node: Node) {
  for (const element of linesAround(node)) setFar(element, false)
}

/**
 * Before a key moves a caret or edits at it. The browser finds no line beside it while that is far from the window and
 * has no layout: Backspace would take everything up to the next text that has one.
 */
export function layOutLinesAround(node: Node | null | undefined) {
  const around = linesAround(node ?? null).filter((element) => linesOf.get(element)?.isNear === false)
  if (around.length === 0) return
  for (const element of around) {
    setFar(element, false)
    element.style.contentVisibility = 'visible'
  }
  requestAnimationFrame(() => {
    for (const element of around) element.style.contentVisibility = ''
  })
}

/**
 * Shows code in its element. Each part has an element of its own, which the browser leaves out of its work while
 * it is far from the window. There its text has no colours, which would be elements by the thousand.
 */
export class CodeView {
  lines: readonly ICodeLines[] = []
  #code = new CodeParts()
  #language: string | null = null
  #watched = new WeakSet<Element>()

  constructor(
    private readonly element: HTMLElement,
    /** More lines are laid out. To show them can take away a caret that stands there. */
    onNear: (lines: Element, show: () => void) => void,
  ) {
    element.addEventListener('contentvisibilityautostatechange', (event) => {
      const index = this.lines.findIndex(({ element }) => element === event.target)
      const lines = this.lines[index]
      if (!lines || !(event instanceof ContentVisibilityAutoStateChangeEvent)) return
      lines.isNear = !event.skipped
      if (!lines.isNear) return
      const part = this.#code.parts[index]
      if (part && part !== lines.part) Object.assign(lines, { part, isStale: true })
      onNear(lines.element, () => show(lines))
    })
  }

  /** A component whose grammar is loaded; null for no colours. */
  set language(language: string | null) {
    if (language === this.#language) return
    this.#language = language
    this.#code.forgetColours()
  }

  /** Whether all colours are those of the text. */
  get isRead(): boolean {
    return !this.#language || this.#code.isRead
  }

  write(text: string) {
    this.#code.write(text)
  }

  /** The text after the browser has typed at a node. What it shows there may be no longer what was painted. */
  readTyped(node: Node | null): string {
    const typed = this.lines.find(({ element }) => element.contains(node))
    if (!typed || this.element.childNodes.length !== this.lines.length) return this.element.textContent ?? ''
    typed.isStale = true
    typed.text = null
    // The others hold most of a long text.
    return this.lines.map((lines) => (lines === typed ? lines.element.textContent : lines.part.text)).join('')
  }

  /** Whether the lines at a node look otherwise by now, so that showing them can take a caret away. */
  isStaleAt(node: Node | null): boolean {
    const index = this.lines.findIndex(({ element }) => element.contains(node))
    return index >= 0 && this.lines[index]?.part !== this.#code.parts[index]
  }

  /** Whether lines near the window have other colours by now. The others take theirs when they come near. */
  get isStaleInView(): boolean {
    return this.lines.some(({ part, isNear }, index) => isNear && part !== this.#code.parts[index])
  }

  /** Finds out the colours of some more lines. */
  readOn() {
    const prism = highlighter()
    const language = this.#language
    if (prism && language) this.#code.read((text) => readColours(prism, text, language))
  }

  /** Brings the element in line with what was written and read. The highlights come in their order. */
  show(highlights: readonly IHighlight[]) {
    const { parts } = this.#code
    const known = new Map(this.lines.map((lines) => [lines.part, lines]))
    const kept = new Set(parts)
    const free = this.lines.filter(({ part }) => !kept.has(part))
    let start = 0
    let first = 0
    const last = parts.length - 1
    this.lines = parts.map((part, index) => {
      // Until it is known what is near, as all of it may be selected at once.
      const isFar = last > MANY && index > ENDS && index < last - ENDS
      const lines = known.get(part) ?? free.shift() ?? newLines(part, isFar)
      while ((highlights[first]?.end ?? start + 1) <= start) first++
      const own = highlightsIn(highlights, first, start, start + part.text.length)
      const isLast = index === last
      if (lines.part.lineCount !== part.lineCount) setHeight(lines.element, part)
      start += part.text.length
      lines.isStale ||= lines.part !== part || lines.isLast !== isLast || lines.highlights.length + own.length > 0
      return Object.assign(lines, { part, isLast, highlights: own })
    })
    arrange(
      this.element,
      this.lines.map(({ element }) => element),
    )
    for (const lines of this.lines) show(lines)
    if (parts.length > MANY) this.#watch()
  }

  #watch() {
    observer ??= startObserver()
    for (const { element } of this.lines) if (!this.#watched.has(element)) observer.observe(element)
    this.#watched = new WeakSet(this.lines.map(({ element }) => element))
  }
}

function newLines(part: ICodePart, isFar: boolean): ICodeLines {
  const element = createSpan(isFar ? `vn-code-lines ${FAR}` : 'vn-code-lines')
  setHeight(element, part)
  const lines = {
    element,
    part,
    highlights: [],
    isLast: false,
    isNear: !isFar,
    isFar,
    isStale: true,
    shown: [],
    text: null,
  }
  linesOf.set(element, lines)
  return lines
}

/** Until the lines are laid out. */
function setHeight({ style }: HTMLElement, { lineCount }: ICodePart) {
  style.containIntrinsicBlockSize = `auto ${lineCount}lh`
}

function highlightsIn(highlights: readonly IHighlight[], first: number, from: number, to: number): IHighlight[] {
  const own: IHighlight[] = []
  for (let index = first; index < highlights.length; index++) {
    const { start, end, active } = highlights[index]!
    if (start >= to) break
    own.push({ start: start - from, end: end - from, active })
  }
  return own
}

function show(lines: ICodeLines) {
  const { element, part, highlights, isLast, isNear, isStale } = lines
  const { text } = part
  if (!isStale) return
  // The window goes to the active match before its lines are near.
  const isSought = highlights.some(({ active }) => active)
  const isColoured = isNear || isSought
  if (lines.isFar && (isSought || isLast)) {
    lines.isFar = false
    element.classList.remove(FAR)
  } else if (!isColoured && lines.text === text && !isLast) return
  if (lines.isFar) {
    replacePieces(lines, [{ key: 'far', text, paint: () => hiddenText(text) }])
    lines.text = text
    return
  }

  const hasEnd = text.endsWith('\n')
  const runs = isColoured ? part.runs : plainRuns(text)
  const pieces = codePieces(hasEnd ? text.slice(0, -1) : text, runs, highlights)
  if (hasEnd) pieces.push(...(isLast ? [LAST_FEED, BREAK] : [FEED]))
  replacePieces(lines, pieces)
  lines.isStale = !isColoured
  lines.text = text
}

function hiddenText(text: string): HTMLElement {
  const element = createSpan('', text)
  element.hidden = true
  return element
}

/** On its way up the browser passes over text that ends in a line feed, so that stands alone. */
const FEED: IPiece = { key: 'feed', text: '\n', paint: () => document.createTextNode('\n') }
const LAST_FEED: IPiece = { key: 'last', text: '\n', paint: () => createSpan(CLASS_NAMES.VN_LINE_END, '\n') }
/** Without it, the last line feed would open no line. */
const BREAK: IPiece = { key: 'break', text: '', paint: () => document.createElement('br') }

/** Makes only the nodes that differ, and keeps those in which somebody has typed the same. */
function replacePieces(lines: ICodeLines, pieces: readonly IPiece[]) {
  const old = [...lines.element.childNodes]
  const shown = old.length === lines.shown.length ? lines.shown : []
  // The browser may have typed into a node that ends before the caret.
  const isKept = (oldIndex: number, index: number) =>
    shown[oldIndex]?.key === pieces[index]?.key && old[oldIndex]?.textContent === pieces[index]?.text
  const length = Math.min(shown.length, pieces.length)
  let start = 0
  while (start < length && isKept(start, start)) start++
  let end = 0
  while (end < length - start && isKept(old.length - 1 - end, pieces.length - 1 - end)) end++

  const next = end > 0 ? (old.at(-end) ?? null) : null
  const stale = old.slice(start, old.length - end)
  const fresh = pieces.slice(start, pieces.length - end).map((piece) => piece.paint())
  while (stale[0] && fresh[0]?.isEqualNode(stale[0])) {
    stale.shift()
    fresh.shift()
  }
  for (const node of stale) node.remove()
  for (const node of fresh) lines.element.insertBefore(node, next)
  lines.shown = pieces
}
