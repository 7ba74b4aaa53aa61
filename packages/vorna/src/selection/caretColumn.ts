import type { Content } from '../block/base/content'
import { SelectionDirection } from '../types'
import type { Vorna } from '../vorna'
import { isByLine } from './arrowKeys'
import { getCursorCoords } from './dom'
import { placeIn } from './enterText'
import { chooseLine, type ISeenLine, lineAt, placeOn } from './lines'
import { isSamePlace } from './pagePlaces'
import type { ITextPlace } from './types'

/** Pixels that a caret may stand beside its column without being somewhere else. */
const TOLERANCE = 1

/**
 * The column that Up and Down keep, over shorter lines and from block to block. The page knows one too, but
 * forgets it whenever a text is rendered, and syntax that shows at the caret moves the line away under it.
 */
export class CaretColumn {
  /** From the left edge of the document. */
  private _x: number | null = null
  /** The column of a text's end that Up has left: Down leads back to it. */
  private _way: number | null = null
  /** Where a line wraps, the caret may stand at its end: the page tells the same of the start of the next one. */
  private _isAtLineEnd = false
  /** The caret of all that: one that was put elsewhere, as by a search or an undo, begins anew. */
  private _place: ITextPlace | null = null

  constructor(private readonly _vorna: Vorna) {}

  private get _left(): number {
    return this._vorna.domNode.getBoundingClientRect().left
  }

  /**
   * Before a key moves the caret. No column begins at the end of a text, which mostly is where somebody writes:
   * Up leads to the end of the text before (and Down back again), Down to the start of the next one. The first letter of a
   * table stands a little to the right of those above and below.
   */
  begin(event: KeyboardEvent, place: ITextPlace) {
    const { block: content, offset } = place
    if (/^(?:Shift|Control|Alt|Meta)$/.test(event.key)) return
    if (!isSamePlace(place, this._place)) this.end()
    if (!isByLine(event)) this.end(this._isAtLineEnd && /^(?:Home|End)$/.test(event.key))
    else if (this._x !== null) return
    // From the start of a text whole lines are marked.
    else if (event.shiftKey)
      this._x = offset > placeIn(content, false).offset ? this._here() : content.isRTL ? Infinity : -Infinity
    else if (offset === 0 && content.closestBlock('table.cell')?.columnOffset === 0) this._x = 0
    else if (offset < content.text.length) this._x = this._here()
    else if (event.key === 'ArrowUp') this._way ??= this._here()
    else this._x = this._way
  }

  /** After each key. */
  settle() {
    const isKept = this._x !== null || this._way !== null || this._isAtLineEnd
    if (isKept) this._place = this._vorna.getSelection()?.focus ?? null
  }

  private _here(): number {
    const { isCollapsed = true, direction } = this._vorna.getSelection() ?? {}
    const isBehind = isCollapsed ? !this._isAtLineEnd : direction === SelectionDirection.FORWARD
    const { left, right } = getCursorCoords(isBehind) ?? { left: this._left, right: this._left }
    return (isBehind && !isCollapsed ? right : left) - this._left
  }

  /** Where a page key, which looks for its line itself, finds the column. */
  reach(content: Content, offset: number): number {
    if (offset < content.text.length) this._x ??= this._here()
    return this._left + (this._x ?? this._here())
  }

  /** A click chooses another column. */
  end(isAtLineEnd = false) {
    this._x = null
    this._way = null
    this._isAtLineEnd = isAtLineEnd
  }

  /** Behind the last letter of a line that wraps the caret stays on that line. */
  standAtClick(content: Content, offset: number, y: number) {
    const isWithin = offset > 0 && offset < content.text.length
    const line = isWithin ? lineAt(content, { offset, isAtLineEnd: true, caret: offset }) : null
    const isUnder = line?.parts.some(({ rect }) => rect.top <= y && y <= rect.bottom)
    if (line?.end === offset && isUnder) this.standOn(line, content, offset)
    this.settle()
  }

  /** To the line above or below. False where the text ends. */
  step(content: Content, offset: number, isUp: boolean): boolean {
    const x = this._left + (this._x ?? this._here())
    const { line, isOpen } = this._lineBeside(content, offset, isUp ? -1 : 1)
    if (!line) return false
    const place = placeInColumn(line, x, content)
    const end = { offset: place }
    content.follow({ anchor: end, focus: end }, isOpen || content.checkNeedRender({ start: end, end }))
    this.standOn(line, content, place)
    return true
  }

  private _lineBeside(content: Content, offset: number, way: -1 | 0 | 1) {
    // What shows at the caret hides when that leaves, and moves the lines.
    const isOpen = content.checkNeedRender()
    if (isOpen) content.update()
    return { line: lineAt(content, { offset, isAtLineEnd: this._isAtLineEnd }, way), isOpen }
  }

  /** Where the end of a selection comes to, a line above or below. */
  extend(block: Content, offset: number, next: Content | null, isUp: boolean): ITextPlace {
    const { line } = this._lineBeside(block, offset, isUp ? -1 : 1)
    const place = line && placeInColumn(line, this._left + (this._x ?? 0), block)
    this._isAtLineEnd = line !== null && isEndOf(line, place)
    return place === null ? this.extendOver(block, next, isUp) : { block, offset: place }
  }

  /** Past the rest of its lines. */
  extendOver(block: Content, next: Content | null, isUp: boolean): ITextPlace {
    if (!next) return placeIn(block, !isUp)
    return { block: next, offset: this.find(next, isUp) ?? placeIn(next, isUp).offset }
  }

  /** The line of the caret. */
  lineOf(content: Content, offset: number): ISeenLine | null {
    return this._lineBeside(content, offset, 0).line
  }

  /** The caret is there, but the page may show it on the next line. */
  standOn(line: ISeenLine, content: Content, offset: number) {
    this._isAtLineEnd = isEndOf(line, offset)
    chooseLine(content, this._isAtLineEnd)
  }

  /** Where the caret arrives in a text above or below, or null without a column. */
  find(content: Content, isAbove: boolean): number | null {
    if (this._x === null) return null
    // Code stands a little further in, which is no column.
    const from = this._vorna.getSelection()?.focus
    if (from && startsCode(from) && Math.abs(this._here() - this._x) <= TOLERANCE) this._x = 0
    content.scrollPage?.reveal(content)
    const line = lineAt(content, { offset: isAbove ? content.text.length : 0 })
    return line && placeInColumn(line, this._left + this._x, content)
  }
}

const isEndOf = ({ start, end }: ISeenLine, offset: number | null) => offset === end && offset !== start

/** Who comes to the start of a line writes before its first format, as behind Home. */
function placeInColumn(line: ISeenLine, x: number, { isRTL }: Content): number {
  const place = placeOn(line, x, isRTL)
  return place === line.parts[0]?.start ? line.start : place
}

const startsCode = ({ block, offset }: ITextPlace) =>
  block.is('codeblock.content') && (offset === 0 || block.text[offset - 1] === '\n')
