import { createDomNode } from '../block/base/treeNode'
import type { ICodePart } from './codeParts'
import type { ICodeLines } from './codeView'

/**
 * The gutter of a code block: a row for each line, which the style sheet numbers. Rows are one text line high.
 * Where lines of code are broken to fit, their rows grow with them.
 */
export class LineNumbers {
  readonly element = createDomNode('span', {
    classList: ['vn-line-numbers-rows'],
    attributes: { contenteditable: 'false', 'aria-hidden': 'true' },
  })
  #lines: readonly ICodeLines[] = []
  #sizes = new ResizeObserver(() => this.fit())
  #isFitted = false
  /** Of the lines of a part, as they were laid out last. */
  #heights = new WeakMap<ICodePart, number[]>()

  update(lines: readonly ICodeLines[]) {
    const [before, now] = [this.#lines, lines].map((each) => new Set(each.map(({ element }) => element)))
    for (const element of before ?? []) if (!now?.has(element)) this.#sizes.unobserve(element)
    for (const element of now ?? []) if (!before?.has(element)) this.#sizes.observe(element)
    this.#lines = lines
    this.#setCount(lines.reduce((sum, each) => sum + countLines(each), 0) || 1)
  }

  stop() {
    this.#sizes.disconnect()
  }

  #setCount(count: number) {
    const { element } = this
    let missing = count - element.childElementCount
    for (; missing > 0; missing--) element.append(document.createElement('span'))
    for (; missing < 0; missing++) element.lastChild?.remove()
  }

  /** Runs when lines have changed their size, or came near the window. */
  fit() {
    const [first] = this.#lines
    const isWrapped = first !== undefined && getComputedStyle(first.element).whiteSpace === 'pre-wrap'
    if (!isWrapped && !this.#isFitted) return
    this.#isFitted = isWrapped
    const heights = isWrapped ? this.#lines.flatMap((lines) => this.#heightsOf(lines)) : []
    for (const [index, row] of [...this.element.children].entries()) {
      const height = heights[index] === undefined ? '' : `${heights[index]}px`
      if (row instanceof HTMLElement && row.style.height !== height) row.style.height = height
    }
  }

  /** Far from the window nothing is measured, since that would lay it out. */
  #heightsOf(lines: ICodeLines): number[] {
    const { element, part, isNear } = lines
    const { top, bottom } = element.getBoundingClientRect()
    const known = isNear ? undefined : this.#heights.get(part)
    if (known) return known
    const count = countLines(lines)
    const tops = isNear
      ? topsOf(element)
      : Array.from({ length: count }, (_, index) => (index * (bottom - top)) / count)
    // Letters begin below the top of their line.
    const end = bottom - top + (tops[0] ?? 0)
    const heights = tops.map((start, index) => ((tops[index + 1] ?? end) - start) / element.currentCSSZoom)
    this.#heights.set(part, heights)
    return heights
  }
}

/** Behind the last line feed there is one more. */
function countLines({ part, isLast }: ICodeLines): number {
  return part.lineCount + Number(isLast && part.text.endsWith('\n'))
}

/** Where each line begins, measured at its first character. */
function topsOf(element: HTMLElement): number[] {
  const tops: number[] = []
  const range = document.createRange()
  const texts = document.createTreeWalker(element, NodeFilter.SHOW_TEXT)
  let isStart = true
  while (texts.nextNode()) {
    const node = texts.currentNode
    const text = node.textContent ?? ''
    for (let at = 0; at < text.length; at = text.indexOf('\n', at) + 1 || text.length) {
      if (isStart || at > 0) {
        range.setStart(node, at)
        range.setEnd(node, at + 1)
        tops.push(range.getBoundingClientRect().top)
      }
      isStart = false
    }
    isStart = text.endsWith('\n')
  }
  const { lastElementChild: end } = element
  if (end instanceof HTMLBRElement) tops.push(end.getBoundingClientRect().top)
  return tops
}
