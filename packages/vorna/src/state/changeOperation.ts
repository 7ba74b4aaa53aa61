/**
 * What another hand has made of a document, as one operation. It names only the blocks and the words that differ, so
 * that the undo steps of everything else still fit.
 */
import { isEqual } from 'es-toolkit'
import diff, { type Diff } from 'fast-diff'
import type { JSONOpComponent, JSONOpList } from 'ot-json1'
import type { IBlockState, IStateOperation, ITextOperation } from '../types'
import { changeBetween, sameEnds } from '../utils/ranges'
import { diffToTextOp, JSONState } from './jsonState'
import { together } from './operations'
import { isList } from './siblings'

type States = readonly IBlockState[]

/** Letter by letter, more would take too long. */
const LONGEST_DIFF = 1000
/** Characters that stand for themselves and not for half of another one. */
const MOST_CODES = 0xd800

export function changeOperation(before: States, after: States): IStateOperation {
  const edits: JSONOpList[] = []
  const rows = new Map<number, JSONOpComponent>()
  const setRow = (index: number, component: JSONOpComponent) => rows.set(index, { ...rows.get(index), ...component })
  for (const { from, gone, to, come } of changedRuns(before, after)) {
    for (let place = 0; place < Math.max(gone, come); place++) {
      const old = place < gone ? before[from + place] : undefined
      const next = place < come ? after[to + place] : undefined
      const edit = old && next && editBetween(old, next)
      if (edit) edits.push([from + place, ...edit])
      else {
        if (old) setRow(from + place, { r: true })
        if (next) setRow(to + place, { i: next as unknown as JSONOpComponent['i'] })
      }
    }
  }
  const moves = [...rows].sort(([one], [other]) => one - other)
  return JSONState.compose(together(edits), together(moves))
}

interface IChangedRun {
  from: number
  gone: number
  to: number
  come: number
}

/** Where blocks of the one document stand in place of those of the other. */
function changedRuns(before: States, after: States): IChangedRun[] {
  const { start, end } = sameEnds(before, after, isEqual)
  const codes = new Map<string, string>()
  const encode = (state: IBlockState): string => {
    const key = JSON.stringify(state)
    const code = codes.get(key) ?? String.fromCharCode(codes.size)
    codes.set(key, code)
    return code
  }
  const [old, next] = [before, after].map((states) =>
    states
      .slice(start, states.length - end)
      .map(encode)
      .join(''),
  )
  const whole = { from: start, gone: old!.length, to: start, come: next!.length }
  if (codes.size > MOST_CODES) return [whole]

  const runs: IChangedRun[] = []
  let run: IChangedRun = { from: start, gone: 0, to: start, come: 0 }
  for (const [kind, { length }] of diff(old!, next!)) {
    if (kind === diff.DELETE) run.gone += length
    else if (kind === diff.INSERT) run.come += length
    else {
      runs.push(run)
      run = { from: run.from + run.gone + length, gone: 0, to: run.to + run.come + length, come: 0 }
    }
  }
  return [...runs, run]
}

/** Undefined where a block is not the same one with other words. */
function editBetween(old: IBlockState, next: IBlockState): JSONOpList | undefined {
  const isLoosened = isList(old) && isList(next) && old.meta.loose !== next.meta.loose
  const { text, children, ...rest } = parts(
    isLoosened ? ({ ...old, meta: { ...old.meta, loose: next.meta.loose } } as IBlockState) : old,
  )
  const { text: nextText, children: nextChildren, ...nextRest } = parts(next)
  if (!isEqual(rest, nextRest)) return undefined
  if (text !== undefined && nextText !== undefined) return ['text', { es: textChange(text, nextText) }]
  // Taking back a new column would leave a row that somebody else has added with one cell too many.
  if (!children || !nextChildren || (old.name.startsWith('table') && children.length !== nextChildren.length)) return
  const below = changeOperation(children, nextChildren)
  const edits: JSONOpList[] = below ? [['children', ...below]] : []
  // A paragraph begun in one item loosens the whole list, in which others go on writing.
  if (isLoosened) edits.push(['meta', 'loose', { r: old.meta.loose, i: next.meta.loose }])
  return edits.length > 1 ? edits : edits[0]
}

const parts = (state: IBlockState): { text?: string; children?: IBlockState[] } => ({ ...state })

export function textChange(old: string, next: string): ITextOperation {
  let { start, end, growth } = changeBetween(old, next)
  if (isHalf(old, start) || isHalf(next, start)) start -= 1
  if (isHalf(old, end) || isHalf(next, end + growth)) end += 1
  const [gone, come] = [old.slice(start, end), next.slice(start, end + growth)]
  const inside: Diff[] =
    gone.length + come.length < LONGEST_DIFF
      ? diff(gone, come)
      : [
          [diff.DELETE, gone],
          [diff.INSERT, come],
        ]
  const all: Diff[] = [[diff.EQUAL, old.slice(0, start)], ...inside]
  return diffToTextOp(all.filter(([, words]) => words !== ''))
}

/** Whether a place lies within a character. */
const isHalf = (text: string, at: number) => (text.charCodeAt(at) & 0xfc00) === 0xdc00
