import { CLASS_NAMES } from '../config'
import { morph } from '../inlineRenderer/morph'
import type { IHighlight } from '../types'
import { CodeParts, type ICodePart } from './codeParts'
import { paint, plainRuns, readRuns } from './colours'
import { highlighter } from './highlighter'

/** An element with some dozen lines. */
export interface ICodeLines {
  readonly element: HTMLElement
  part: ICodePart
  highlights: readonly IHighlight[]
  isLast: boolean
  /** Near the window. */
  isNear: boolean
  /** The element does not show all of this yet. */
  isStale: boolean
}

/**
 * Shows code in its element. Each part has an element of its own, which the browser leaves out of its work while
 * it is far from the window. There its text has no colours, which would be elements by the thousand.
 */
export class CodeView {
  lines: readonly ICodeLines[] = []
  #code = new CodeParts()
  #language: string | null = null

  constructor(private readonly element: HTMLElement) {
    element.addEventListener('contentvisibilityautostatechange', (event) => {
      const lines = this.lines.find(({ element }) => element === event.target)
      if (!lines || !(event instanceof ContentVisibilityAutoStateChangeEvent)) return
      lines.isNear = !event.skipped
      if (lines.isNear) show(lines)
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

  /** Finds out the colours of some more lines. */
  readOn() {
    const prism = highlighter()
    const language = this.#language
    if (prism && language) this.#code.read((text) => readRuns(prism, text, language))
  }

  /** Brings the element in line with what was written and read. */
  show(highlights: readonly IHighlight[]) {
    const { parts } = this.#code
    const known = new Map(this.lines.map((lines) => [lines.part, lines]))
    const free = this.lines.filter(({ part }) => !parts.includes(part))
    let start = 0
    this.lines = parts.map((part, index) => {
      const lines = known.get(part) ?? free.shift() ?? newLines(part)
      const own = highlightsIn(highlights, start, start + part.text.length)
      const isLast = index === parts.length - 1
      start += part.text.length
      lines.isStale ||= lines.part !== part || lines.isLast !== isLast || lines.highlights.length + own.length > 0
      return Object.assign(lines, { part, isLast, highlights: own })
    })
    arrange(
      this.element,
      this.lines.map(({ element }) => element),
    )
    for (const lines of this.lines) show(lines)
  }
}

function newLines(part: ICodePart): ICodeLines {
  const element = document.createElement('span')
  element.className = 'vn-code-lines'
  return { element, part, highlights: [], isLast: false, isNear: true, isStale: true }
}

function highlightsIn(highlights: readonly IHighlight[], from: number, to: number): IHighlight[] {
  return highlights
    .filter(({ start, end }) => end > from && start < to)
    .map(({ start, end, active }) => ({ start: start - from, end: end - from, active }))
}

/** Moves no element that stands right: the caret may be in it. */
function arrange(parent: HTMLElement, elements: readonly HTMLElement[]) {
  const wanted = new Set<Node>(elements)
  for (const node of [...parent.childNodes]) if (!wanted.has(node)) node.remove()
  for (const [index, element] of elements.entries()) {
    const node = parent.childNodes[index] ?? null
    if (node !== element) parent.insertBefore(element, node)
  }
}

function show(lines: ICodeLines) {
  const { element, part, highlights, isLast, isNear, isStale } = lines
  const { text } = part
  if (!isStale) return
  const isColoured = isNear || highlights.length > 0
  if (!isColoured && element.textContent === text && !isLast) return

  const isOpen = isLast && text.endsWith('\n')
  const content = paint(isOpen ? text.slice(0, -1) : text, isColoured ? part.runs : plainRuns(text), highlights)
  if (isOpen) content.append(lineEnd(), document.createElement('br'))
  morph(element, content)
  lines.isStale = !isColoured
}

/** Without a break behind it, the last line feed would open no line. */
function lineEnd(): HTMLElement {
  const end = document.createElement('span')
  end.className = CLASS_NAMES.VN_LINE_END
  end.textContent = '\n'
  return end
}
