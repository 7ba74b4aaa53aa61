/**
 * What keys and the mouse do to a text is what they do in a plain field that shows the same: each act is done in both,
 * at the same letters, and then something is typed or deleted.
 */
import type { Content } from '../../src/block/base/content'
import { isFormat } from '../../src/block/base/formatText'
import { getFocusCoords, getNodeAndOffset, getOffsetOfPosition } from '../../src/selection/dom'
import { type ISeenLine, lineAt } from '../../src/selection/lines'
import { isThing, LETTERS, THING } from '../../src/selection/seenText'
import type { IRange } from '../../src/types'
import type { Vorna } from '../../src/vorna'
import { choices } from './choices'
import type { IPoint } from './mouse'

export interface IHands {
  /** A character or a key such as "Shift+Tab". */
  press(key: string): Promise<void>
  /** So many times at the first point; the last press is held until the second one. */
  click(count: number, from: IPoint, to: IPoint): Promise<void>
}

/** A letter that is read, and where it stands in the source. */
interface ILetter extends IRange {
  text: string
}

/** To a plain field a thing is a word. */
const STAND_IN = '囧'
const MOVES = 'ArrowUp ArrowDown ArrowUp ArrowDown ArrowLeft ArrowRight Home End Control+ArrowLeft Control+ArrowRight'
const EDITS = 'Q Q Q Backspace Delete Control+Backspace Control+Delete'
const STYLES = ['font', 'letter-spacing', 'padding-inline', 'vertical-align']
const BLOCK_STYLES = [...STYLES, 'direction', 'text-align', 'line-break', 'word-break', 'overflow-wrap']

const lettersOf = (content: Content): ILetter[] =>
  content.seenBetween(0, content.text.length).flatMap((piece) =>
    isThing(piece)
      ? [{ ...piece, text: piece.text === THING ? STAND_IN : piece.text }]
      : Array.from(LETTERS.segment(piece.text), ({ segment: text, index }) => ({
          start: piece.start + index,
          end: piece.start + index + text.length,
          text,
        })),
  )

/** A thing opens under the mouse, and a field takes emojis apart there. */
const isClicked = ({ text }: ILetter) => text.length === 1 && text !== STAND_IN && text !== '\n'

const textOf = (letters: readonly ILetter[]) => letters.map(({ text }) => text).join('')

function linesOf(content: Content): ISeenLine[] {
  const lines: ISeenLine[] = []
  let line = lineAt(content, { offset: 0 })
  while (line && line.start !== lines.at(-1)?.start) {
    lines.push(line)
    line = lineAt(content, { offset: line.parts.at(-1)?.start ?? 0 }, 1)
  }
  return lines
}

const dress = (element: HTMLElement, like: Element, styles: readonly string[]) => {
  const worn = getComputedStyle(like)
  for (const style of styles) element.style.setProperty(style, worn.getPropertyValue(style))
}

/** With the fonts of the text and the room that its things take, so that its lines end where those of the text end. */
function fieldLike({ domNode }: Content, lines: readonly ISeenLine[]): HTMLElement {
  const field = document.createElement('div')
  field.contentEditable = 'plaintext-only'
  dress(field, domNode, BLOCK_STYLES)
  const { width } = domNode.getBoundingClientRect()
  field.style.cssText += `; position: fixed; z-index: 9; inset: 20px auto auto 20px; white-space: pre-wrap; width: ${width}px`
  document.body.append(field)
  for (const { text, rect, letters } of lines.flatMap(({ parts }) => parts)) {
    const part = document.createElement('span')
    part.textContent = text === THING ? STAND_IN : text
    if (letters?.node.parentElement) dress(part, letters.node.parentElement, STYLES)
    field.append(part)
    if (text === THING) part.style.letterSpacing = `${rect.width - part.getBoundingClientRect().width}px`
  }
  return field
}

function rectOf(element: Node, start: number, end: number): DOMRect {
  const { node, offset } = getNodeAndOffset(element, end)
  const range = document.createRange()
  range.setStart(node, Math.max(offset - end + start, 0))
  range.setEnd(node, offset)
  return range.getClientRects()[0] ?? new DOMRect()
}

/** Where it wraps. */
const wrapsOf = (element: Node, ranges: readonly IRange[]) =>
  ranges.flatMap(({ start, end }, index) => {
    const before = ranges[index - 1]
    return before && rectOf(element, start, end).left < rectOf(element, before.start, before.end).left ? [index] : []
  })

const pointIn = ({ left, top, width, height }: DOMRect, at: number) => ({ x: left + at * width, y: top + height / 2 })

interface IAct {
  /** None is for the keys alone. */
  clicks: number
  /** Letters, and where in them. */
  from: number
  to: number
  side: number
  keys: readonly string[]
}

/** Gives what differs. */
export async function compareWithField(vorna: Vorna, seed: number, acts: number, { press, click }: IHands) {
  const { below, pick } = choices(seed)
  const { editor } = vorna
  const differences: string[] = []

  /** False when a key does what has no like in the other one. */
  const perform = async (
    act: IAct,
    element: Node,
    letters: readonly IRange[],
    use: (key: string) => Promise<boolean>,
  ) => {
    const [first, last] = [act.from, act.to].map((index) => {
      const { start, end } = letters[index]!
      return pointIn(rectOf(element, start, end), act.side)
    })
    if (act.clicks > 0) await click(act.clicks, first!, last!)
    for (const key of act.keys) if (!(await use(key))) return false
    return true
  }

  /** Where Up and Down have led in the field. */
  let reached: number[] = []

  const useIn = (field: HTMLElement, places: readonly IRange[]) => async (key: string) => {
    const before = getFocusCoords()
    await press(key)
    if (!isVertical(key)) return true
    const { focusNode, focusOffset = 0 } = document.getSelection() ?? {}
    const place = focusNode ? getOffsetOfPosition({ node: focusNode, offset: focusOffset }, field) : 0
    reached.push(places.filter(({ end }) => end <= place).length)
    // In its first and last line a field has nowhere to go.
    return getFocusCoords()?.top !== before?.top
  }

  const useInText = (content: Content, letters: readonly IRange[]) => async (key: string) => {
    const here = () => {
      const offset = content.getCursor()?.focus.offset
      return offset === undefined ? null : letters.filter(({ end }) => end <= offset).length
    }
    const before = here()
    // Syntax that shows at the caret moves the line, and can be deleted.
    if (before === null || (/^(?:Backspace|Delete|.*(?:Up|Down))$/.test(key) && content.checkNeedRender())) return false
    await press(key)
    // Arrows stop at it.
    for (let more = 0; more < 30 && /^(?:Shift\+)?Arrow(?:Left|Right)$/.test(key) && here() === before; more++)
      await press(key)
    // The browser rounds the column, which nobody sees.
    return !isVertical(key) || Math.abs((reached.shift() ?? 0) - (here() ?? 0)) !== 1
  }

  for (let step = 0; step < acts; step++) {
    const texts =
      editor.scrollPage
        ?.drawnContents()
        .filter((text) => isFormat(text) && lettersOf(text).filter(isClicked).length > 1) ?? []
    if (texts.length === 0) break
    const content = pick(texts)
    content.update()
    content.domNode.scrollIntoView({ block: 'center' })
    const letters = lettersOf(content)
    const text = textOf(letters)
    const clicks = below(4)
    const pickLetter = () => pick(letters.filter((letter) => clicks === 0 || isClicked(letter)))
    const [first, last] = [pickLetter(), pickLetter()]
    const from = letters.indexOf(first)
    // So does syntax with the first of several clicks, and moves what is behind it.
    const isDrag =
      clicks === 1 || !content.checkNeedRender({ start: { offset: first.start }, end: { offset: first.end } })
    const prefix = below(3) === 0 ? 'Shift+' : ''
    const moves = Array.from({ length: clicks > 0 ? 0 : 1 + below(2) }, () => prefix + pick(MOVES.split(' ')))
    const act: IAct = {
      clicks,
      from,
      to: isDrag && below(2) ? letters.indexOf(last) : from,
      side: pick([0.25, 0.75]),
      // A line that is emptied parts a paragraph.
      keys: [...moves, clicks === 3 ? 'Q' : pick(EDITS.split(' '))],
    }

    const field = fieldLike(content, linesOf(content))
    const places = letters.map(({ text }, index) => {
      const start = textOf(letters.slice(0, index)).length
      return { start, end: start + text.length }
    })
    const isAlike = field.textContent === text && `${wrapsOf(field, places)}` === `${wrapsOf(content.domNode, letters)}`
    reached = []
    field.focus()
    const { node, offset } = getNodeAndOffset(field, places[from]!.start)
    document.getSelection()?.collapse(node, offset)
    // In the right half of a word's last letter the browser would take the blank behind it.
    const inField = clicks === 2 ? { ...act, side: 0.25 } : act
    const isDone = isAlike && (await perform(inField, field, places, useIn(field, places)))
    const expected = field.textContent ?? ''
    field.remove()
    if (!isDone || expected === text) continue

    vorna.focus()
    const beside = from > 0 && below(2) ? letters[from - 1]!.end : letters[from]!.start
    // Nor does syntax show at the caret that is left by a click.
    const isClosed = ({ start: offset }: ILetter) => !content.checkNeedRender({ start: { offset }, end: { offset } })
    const place = clicks > 0 ? (letters.find(isClosed)?.start ?? beside) : beside
    // Text that is still marked would be moved by a drag.
    content.setCursor(place, place, true)
    const isSame = await perform(act, content.domNode, letters, useInText(content, letters))
    vorna.flush()
    const shown = textOf(lettersOf(content))
    // A field takes the break along with its line.
    const read = (text: string) => (clicks === 3 ? text.replaceAll('\n', '') : text).trimStart()
    // What is typed may spell a format, or another block.
    const isTaken = [shown, content.text].some((given) => read(given) === read(expected))
    if (isSame && !isTaken) {
      const where = clicks > 0 ? `${clicks} clicks at ${from} to ${act.to} (${act.side})` : `at ${from} (${place})`
      differences.push(
        [where, ...act.keys].join(' · '),
        ...[text, expected, shown, content.text].map((each) => JSON.stringify(each)),
      )
    }
    while (editor.history.canUndo) vorna.undo()
  }
  return differences
}

const isVertical = (key: string) => /(?:Up|Down)$/.test(key)
