/** The items of a list as their author wrote them: where each begins, and what marks it. */
import { type ILine, indented, inner, isBlankLine, widthOf } from './lines'

const ITEM = /^([ \t]*)([-+*]|\d{1,9}[.)])(?=[ \t]|$)([ \t]*)/
const BOX = /^\[[ xX]\](?:[ \t]+|$)/

export interface IItemForm {
  indent: string
  marker: string
  /** The space behind the marker. */
  gap: string
  /** Of a task, with the space behind it. */
  box: string
  /** The column in which the item's text begins. */
  width: number
}

export function formOf({ text }: ILine, isTask = false): IItemForm | null {
  const [start, indent = '', marker = '', space = ''] = ITEM.exec(text) ?? []
  if (start === undefined) return null
  const before = widthOf(indent) + marker.length
  const rest = text.slice(start.length)
  // Further in stands code.
  const gap = !rest ? space : widthOf(space, before) > 4 ? space.slice(0, 1) : space
  const box = (isTask && BOX.exec(text.slice(indent.length + marker.length + gap.length))?.[0]) || ''
  return { indent, marker, gap, box, width: before + (rest ? widthOf(gap, before) : 1) }
}

export interface IItemLines {
  readonly gap: readonly ILine[]
  readonly lines: readonly ILine[]
}

/** A list's lines by item. */
export function itemsIn(lines: readonly ILine[]): IItemLines[] {
  const items: Array<{ gap: ILine[]; lines: ILine[] }> = []
  let width = Number.POSITIVE_INFINITY
  let gap: ILine[] = []
  for (const line of lines) {
    if (isBlankLine(line)) {
      gap.push(line)
      continue
    }
    const [space = ''] = /^[ \t]*/.exec(line.text) ?? []
    const form = widthOf(space) < width ? formOf(line) : null
    if (form) {
      items.push({ gap, lines: [line] })
      width = form.width
    } else items.at(-1)?.lines.push(...gap, line)
    gap = []
  }
  return items
}

/** An item's lines without what marks them as its own. */
export function contentOf([first, ...others]: readonly ILine[], { indent, marker, gap, width }: IItemForm): ILine[] {
  const lead = indent + marker + gap
  return first ? [inner(first, lead), ...others.map((line) => indented(line, width))] : []
}
