/** What marks the items of a list after an edit: their numbers, their boxes and the columns of their text. */
import type { IBlockState } from '../../types'
import type { ListState } from '../siblings'
import { formOf, type IItemForm, type IItemLines } from './items'
import { type ILine, outer, widthOf } from './lines'
import { BLANK } from './parts'

/** A new item is as near to the one above it as the others around it are. */
export function gapOfItem(
  { meta }: ListState,
  items: readonly IItemLines[],
  above: IItemLines | undefined,
  below: number | undefined,
): readonly ILine[] {
  if (!above) return []
  if (items.length < 2) return meta.loose ? BLANK : []
  const place = below ?? items.indexOf(above)
  return place > 0 ? items[place]!.gap : above !== items[0] && place < 0 ? above.gap : items[1]!.gap
}

export const numberAt = ({ name, meta }: ListState, place: number) =>
  name === 'order-list' ? meta.start + (meta.repeatsNumber ? 0 : place) : 0

export const boxOf = (isChecked: boolean, own: string) =>
  own && (own[1] !== ' ') === isChecked ? own : `[${isChecked ? 'x' : ' '}]${own.slice(3) || ' '}`

/** Behind its box the first line of a task is text, whatever it looks like. */
export function withBox(children: readonly IBlockState[], box: string): readonly IBlockState[] {
  const [first, ...others] = children
  if (!box) return children
  if (first?.name !== 'paragraph') return [{ name: 'paragraph', text: box.trimEnd() }, ...children]
  return [{ name: 'paragraph', text: `${box}${box.endsWith(']') ? ' ' : ''}${first.text}`.trimEnd() }, ...others]
}

/** Without the indent of the first line, unless it makes code of it. */
export function flush(lines: readonly ILine[]): readonly ILine[] {
  const width = /^ {1,3}(?! )/.exec(lines[0]?.text ?? '')?.[0].length ?? 0
  return width === 0 ? lines : lines.map(({ text }) => ({ text: text.replace(new RegExp(`^ {0,${width}}`), '') }))
}

export function markerOf(
  list: ListState,
  index: number,
  old: ListState,
  known: { place: number; marker: string } | undefined,
  last: IItemForm | null | undefined,
): string {
  if (list.name !== 'order-list') return list.meta.marker
  // Numbers may have a sense of their own: those behind a new item move on from there.
  const own = known && old.name === 'order-list' ? Number.parseInt(known.marker, 10) : Number.NaN
  const moved = own + numberAt(list, index) - numberAt(old, known?.place ?? 0)
  const next = last ? Number.parseInt(last.marker, 10) + (list.meta.repeatsNumber ? 0 : 1) : list.meta.start
  return `${moved >= 0 ? moved : next}${list.meta.delimiter}`
}

/** With another marker. Of an item without words one space counts, and all of them once there are some. */
export function fitted(form: IItemForm, marker: string, hasWords: boolean): IItemForm {
  const width = form.width + marker.length - form.marker.length
  return { ...form, marker, width: hasWords ? Math.max(width, widthOf(form.indent + marker + form.gap)) : width }
}

/** With a single space behind the marker, where any block can begin. */
export const narrowed = (form: IItemForm): IItemForm => ({
  ...form,
  gap: ' ',
  width: widthOf(form.indent) + form.marker.length + 1,
})

/** An item's lines behind its marker. `first` is the line that had the marker before. */
export function marked(content: readonly ILine[], form: IItemForm, first?: ILine): ILine[] {
  const lead = form.indent + form.marker + form.gap
  const indent = ' '.repeat(form.width)
  return content.map((line, index) => {
    // What moves away from the marker, or there, has none of its own.
    if (index > 0) return outer(line.within?.line === first ? { text: line.text } : line, indent)
    const text = line.text ? `${lead}${lead.endsWith(' ') || lead.endsWith('\t') ? '' : ' '}${line.text}` : lead
    if (first?.text === text) return first
    return first?.within ? { text, within: first.within } : { text }
  })
}

/** How a list begins in such an item. Where the author has others already, it stands in their column. */
export function nestedIn({ marker, gap, width }: IItemForm, column = width): IItemForm {
  const indent = ' '.repeat(Math.max(0, column - width))
  return { indent, marker, gap: gap || ' ', box: '', width: indent.length + marker.length + (gap.length || 1) }
}

/** Where the lists stand that are in an item already. */
export function columnOfLists(items: readonly IItemLines[]): number | undefined {
  for (const { lines } of items) {
    if (lines.length < 2) continue
    for (const line of lines.slice(1)) {
      const form = formOf(line)
      if (form?.indent) return form.width - form.marker.length - form.gap.length
    }
  }
  return undefined
}
