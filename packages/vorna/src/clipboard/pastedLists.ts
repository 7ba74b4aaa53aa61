/** Lists in plain text that other programs wrote: they are to read here as they looked there. */
import { isListItem, isMarker, losesNumber, numberAt } from '../block/base/lists'
import { breakOut } from '../block/content/listItems'
import type { IPasteContext } from './paste'

const ITEM = /^(?:[-+*]|\d{1,9}[.)]) /
/** At the margin: what is indented belongs to a list of its own. */
const NUMBERED = /^(\d{1,9})([.)]) +\S/

/** An outline that was indented as a whole would be code. */
export function withoutCommonIndent(text: string): string {
  const lines = text.split('\n')
  const indents = lines.filter((line) => line.trim()).map((line) => /^[ \t]*/.exec(line)?.[0] ?? '')
  const [first = ''] = indents
  const isWhole = /^(?: {4}|\t)/.test(first) && indents.every((indent) => indent.startsWith(first))
  if (!isWhole || !ITEM.test(text.trimStart())) return text
  return lines.map((line) => line.slice(first.length)).join('\n')
}

const writeNumbers = (text: string) => text.replace(/^\d{1,9}(?=[.)] +\S)/gm, '$&\\')

/** Numbers that do not follow one another, as those of dates, would be counted anew: they are written as text. */
export function keepNumbers(text: string): string {
  const lines = text.split('\n').filter((line) => line.trim())
  const numbers = lines.flatMap((line) => NUMBERED.exec(line)?.[1] ?? []).map(Number)
  const steps = numbers.slice(1).map((number, index) => number - (numbers[index] ?? 0))
  const jumps = steps.filter((step) => step !== 0 && step !== 1)
  const isList = jumps.length * 2 < steps.length || jumps.length === 0
  return isList || numbers.length < lines.length ? text : writeNumbers(text)
}

/** The same for a single line that comes to an empty one among numbers. False when it is an item. */
export function pasteNumberedLine({ anchorBlock, wrapperBlock }: IPasteContext, text: string): boolean {
  const [, number, delimiter] = NUMBERED.exec(text.trimStart()) ?? []
  const item = wrapperBlock.parent
  const list = item?.parent
  if (!number || !delimiter || text.trim().includes('\n') || !wrapperBlock.is('paragraph')) return false
  const isInList = wrapperBlock.isOnlyChild() && isListItem(item) && list?.is('order-list')
  const isLost = isInList
    ? !isMarker(Number(number), list) &&
      delimiter === list.meta.delimiter &&
      Number(number) !== numberAt(list, list.offset(item))
    : losesNumber(Number(number), delimiter, wrapperBlock)
  if (!isLost) return false
  const place = isInList ? breakOut(wrapperBlock, item).firstContentInDescendant() : anchorBlock
  if (place) place.replace({ start: 0, end: place.text.length }, writeNumbers(text.trim()))
  return true
}
