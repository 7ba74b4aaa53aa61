/**
 * Marks misspelled words of what is in view. The marks are drawn over the text, whose elements stay as they are,
 * and only after a pause: no key waits for them.
 */
import { toLookup } from '../../../../../common/toLookup'
import { Prose } from './prose'
import { type Word, WordFinder } from './words'

const NAME = 'spelling'
const PAUSE = 200
/** Longer than between the keys of a word. */
const WRITING_PAUSE = 500
/** On a busy machine no moment is free. */
const PATIENCE = 1500
/** What a look may take of such a moment, in milliseconds: a key that arrives meanwhile waits no longer. */
const PIECE = 8
/** Words that are remembered. A book holds fewer. */
const MEMORY = 50_000
/** These take the caret out of the word, end it, or ask what is wrong with it. */
const LEAVING_KEY = /^(?:Arrow|Page|Home|End|Enter|Escape|Tab|ContextMenu|F10)/

interface MarksSource {
  /** The scrolling element that holds the texts. */
  host: HTMLElement
  /** The elements of the texts. */
  texts(): HTMLElement[]
  /** "" while nothing is checked. */
  language(): Promise<string>
  /** The misspelled ones of the words. */
  check(words: string[]): Promise<string[]>
  /** The menu that is about to open is for this word; "" when it is for no marked one. */
  choose(word: string): void
}

interface Mark {
  word: string
  /** From its first letter to its last one. */
  range: Range
  /** What is underlined: formats leave syntax inside the word. */
  parts: Range[]
}

interface FoundText {
  text: HTMLElement
  prose: Prose
  words: Word[]
}

export class SpellingMarks {
  private readonly highlight = new Highlight()
  /** Of each text that was looked through. */
  private readonly marks = new Map<HTMLElement, Mark[]>()
  private readonly changed = new Set<Element>()
  private readonly isWrong = new Map<string, boolean>()
  private finder: WordFinder | undefined
  /** Counts the languages and dictionaries: answers of an earlier one are of no use. */
  private era = 0
  private timer: ReturnType<typeof setTimeout> | undefined
  /** Until then keys or the wheel have the page to themselves. */
  private busyUntil = 0
  private isLooking = false

  /** Nobody wants to hear that half a word is wrong. */
  private isWriting = false
  private spared: HTMLElement | undefined

  private readonly observer = new MutationObserver((records) => this.follow(records))
  private readonly listeners = new AbortController()

  constructor(private readonly source: MarksSource) {
    CSS.highlights.set(NAME, this.highlight)
    const { host } = source
    const { signal } = this.listeners
    const lookSoon = () => {
      this.keepOff(PAUSE)
      if (this.finder) this.lookSoon()
    }
    host.addEventListener('scroll', lookSoon, { passive: true, signal })
    addEventListener('resize', lookSoon, { signal })
    const write = () => {
      this.isWriting = true
      this.keepOff(WRITING_PAUSE)
    }
    host.addEventListener('input', write, { signal })
    host.addEventListener('keydown', () => this.keepOff(WRITING_PAUSE), { signal })
    host.addEventListener('pointerdown', () => this.stopWriting(), { signal })
    host.addEventListener('blur', () => this.stopWriting(), { signal })
    host.addEventListener('keydown', ({ key }) => LEAVING_KEY.test(key) && this.stopWriting(), { signal })
    host.addEventListener('contextmenu', (event) => this.selectMarked(event), { signal })
  }

  stop(): void {
    this.listeners.abort()
    this.clear()
    if (CSS.highlights.get(NAME) === this.highlight) CSS.highlights.delete(NAME)
  }

  /** Everything is looked up anew: the language, a dictionary or the checker's state is another. */
  async begin(): Promise<void> {
    const era = ++this.era
    const language = await this.source.language()
    if (era !== this.era) return
    this.isWrong.clear()
    if (language) {
      this.finder = new WordFinder(language)
      for (const text of this.marks.keys()) this.changed.add(text)
      this.observer.observe(this.source.host, { childList: true, characterData: true, subtree: true })
      this.lookSoon()
    } else this.clear()
  }

  private clear(): void {
    this.era++
    this.finder = undefined
    this.observer.disconnect()
    clearTimeout(this.timer)
    this.timer = undefined
    this.highlight.clear()
    this.marks.clear()
    this.changed.clear()
  }

  private follow(records: MutationRecord[]): void {
    for (const { target } of records) {
      const text = (target instanceof Element ? target : target.parentElement)?.closest('.vn-content')
      if (text) this.changed.add(text)
    }
    this.lookSoon()
  }

  private stopWriting(): void {
    this.isWriting = false
    if (!this.spared) return
    this.changed.add(this.spared)
    this.spared = undefined
    this.lookSoon()
  }

  private keepOff(time: number): void {
    this.busyUntil = performance.now() + time
  }

  private lookSoon(pause = PAUSE): void {
    this.timer ??= setTimeout(() => this.lookWhenFree(), pause)
  }

  private lookWhenFree(): void {
    const rest = this.busyUntil - performance.now()
    if (rest > 0) this.timer = setTimeout(() => this.lookWhenFree(), rest)
    else requestIdleCallback((moment) => this.look(moment), { timeout: PATIENCE })
  }

  private async look(moment: IdleDeadline): Promise<void> {
    this.timer = undefined
    if (!this.finder) return
    if (this.isLooking || this.busyUntil > performance.now()) return this.lookSoon()
    this.isLooking = true
    try {
      await this.lookThrough(this.finder, performance.now() + Math.max(PIECE, moment.timeRemaining() / 2))
    } finally {
      this.isLooking = false
    }
  }

  private textsInView(): HTMLElement[] {
    const view = this.source.host.getBoundingClientRect()
    return this.source.texts().filter((text) => {
      const { top, bottom } = text.getBoundingClientRect()
      return bottom > view.top && top < view.bottom
    })
  }

  /** As many texts as the time allows; the others have their turn in the next free moment. */
  private async lookThrough(finder: WordFinder, end: number): Promise<void> {
    const { era, changed, marks } = this
    for (const text of marks.keys()) if (!text.isConnected) this.mark(text, [])
    const unseen = this.textsInView().filter((text) => changed.has(text) || !marks.has(text))
    const found: FoundText[] = []
    for (const text of unseen) {
      if (found.length > 0 && performance.now() > end) break
      changed.delete(text)
      found.push(readText(text, finder))
    }
    await this.lookUp(found.flatMap(({ words }) => words))
    if (era !== this.era) return
    for (const read of found) if (!changed.has(read.text) && read.text.isConnected) this.markWrong(read)
    if (found.length < unseen.length) this.lookSoon(0)
  }

  private markWrong({ text, prose, words }: FoundText): void {
    const wrong = words.flatMap((word) => this.wrongParts(word)).map((word) => toMark(word, prose))
    this.mark(
      text,
      wrong.filter(({ range }) => !this.isWritten(text, range)),
    )
  }

  private async lookUp(words: Word[]): Promise<void> {
    const asked = new Set(words.flatMap((word) => [word, ...parts(word)]).map(({ text }) => toLookup(text)))
    const unknown = [...asked].filter((word) => !this.isWrong.has(word))
    if (unknown.length === 0) return
    const { era } = this
    const wrong = new Set(await this.source.check(unknown))
    if (era !== this.era) return
    if (this.isWrong.size > MEMORY) this.isWrong.clear()
    for (const word of unknown) this.isWrong.set(word, wrong.has(word))
  }

  /** Of "well-knwon" only the second half is wrong. */
  private wrongParts(word: Word): Word[] {
    const isWrong = ({ text }: Word) => this.isWrong.get(toLookup(text)) === true
    if (!isWrong(word)) return []
    const halves = parts(word)
    return halves.length > 0 ? halves.filter(isWrong) : [word]
  }

  private isWritten(text: HTMLElement, range: Range): boolean {
    const selection = document.getSelection()
    if (!this.isWriting || !selection?.focusNode || !touches(range, selection.focusNode, selection.focusOffset))
      return false
    this.spared = text
    return true
  }

  private mark(text: HTMLElement, marks: Mark[]): void {
    for (const { parts } of this.marks.get(text) ?? []) for (const part of parts) this.highlight.delete(part)
    for (const { parts } of marks) for (const part of parts) this.highlight.add(part)
    if (text.isConnected) this.marks.set(text, marks)
    else this.marks.delete(text)
  }

  /** The click itself may have changed the text: formats show their syntax at the caret. */
  private markAgain(place: EventTarget | null): void {
    this.follow(this.observer.takeRecords())
    const element = place instanceof Text ? place.parentElement : place
    const text = element instanceof Element ? element.closest<HTMLElement>('.vn-content') : null
    if (!text || !this.finder || !this.changed.has(text)) return
    const read = readText(text, this.finder)
    // After a change of the dictionary the old marks serve until the answers are there.
    if (read.words.every((word) => this.isWrong.has(toLookup(word.text)))) this.markWrong(read)
  }

  /** What the menu then offers is for the selected word. */
  private selectMarked(event: MouseEvent): void {
    const selection = document.getSelection()
    const selected = selection?.rangeCount ? selection.getRangeAt(0) : null
    this.markAgain(event.button === 2 ? event.target : (selection?.focusNode ?? null))
    const marks = [...this.marks.values()].flat()
    const mark = selected && marks.find(({ range }) => isMeant(range, event, selected))
    if (mark && selected.collapsed) {
      const { startContainer, startOffset, endContainer, endOffset } = mark.range
      selection?.setBaseAndExtent(startContainer, startOffset, endContainer, endOffset)
    }
    this.source.choose(mark?.word ?? '')
  }
}

function readText(text: HTMLElement, finder: WordFinder): FoundText {
  const prose = new Prose(text)
  return { text, prose, words: [...finder.find(prose.text)] }
}

function toMark({ text, start, end }: Word, prose: Prose): Mark {
  const parts = prose.ranges(start, end)
  const range = document.createRange()
  const [first] = parts
  const last = parts.at(-1)
  if (first) range.setStart(first.startContainer, first.startOffset)
  if (last) range.setEnd(last.endContainer, last.endOffset)
  return { word: text, range, parts }
}

/** The word below the pointer, for a key that at the caret; or the one that is selected already. */
function isMeant(range: Range, { clientX: x, clientY: y, button }: MouseEvent, selected: Range): boolean {
  if (!selected.collapsed) return String(range) === String(selected) && selected.intersectsNode(range.startContainer)
  if (button !== 2) return touches(range, selected.startContainer, selected.startOffset)
  return [...range.getClientRects()].some(
    ({ left, right, top, bottom }) => x >= left && x <= right && y >= top && y <= bottom,
  )
}

const touches = (range: Range, node: Node, offset: number): boolean =>
  range.startContainer.isConnected && range.comparePoint(node, offset) === 0

/** None where the word has no hyphen. */
function parts({ text, start }: Word): Word[] {
  if (!/[-‐]/.test(text)) return []
  return [...text.matchAll(/[^-‐]{2,}/g)].map(({ 0: part, index }) => ({
    text: part,
    start: start + index,
    end: start + index + part.length,
  }))
}
