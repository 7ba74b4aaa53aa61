import type { IBlockState } from '../types'

/**
 * Numbers of headings and equations are drawn by style counters, and blocks that have no element count for
 * nothing. So each group of blocks begins with the counts that the document has reached there.
 */
const COUNTERS = ['vn-h2', 'vn-h3', 'vn-h4', 'vn-h5', 'vn-h6', 'vn-equation', 'katexEqnNo'] as const
const EQUATION = COUNTERS.indexOf('vn-equation')
const NUMBERED_LINE = COUNTERS.indexOf('katexEqnNo')

/** What a run of blocks does to the counters: each goes on from where it was, or starts again. */
export interface INumbering {
  counted: number[]
  restarted: boolean[]
}

export function numberingOf(states: readonly IBlockState[]): INumbering {
  const numbering: INumbering = { counted: COUNTERS.map(() => 0), restarted: COUNTERS.map(() => false) }
  for (const state of states) count(state, numbering)
  return numbering
}

const NUMBERED = /\\begin\{(equation|align|alignat|gather)\}(.*?)\\end\{\1\}/gs
const WITHIN = /\\begin\{(\w+\*?)\}.*?\\end\{\1\}/gs

/** The lines of a formula that get a number from what typesets them. */
function countLines(formula: string): number {
  let count = 0
  for (const [, kind, content = ''] of formula.matchAll(NUMBERED)) {
    const lines = kind === 'equation' ? [content] : content.replace(WITHIN, 'x').split('\\\\')
    count += lines.filter((line) => line.trim() !== '' && !/\\(?:tag|notag|nonumber)\b/.test(line)).length
  }
  return count
}

/** A heading counts at its own level, from 2 on, and restarts the level below. */
function count(state: IBlockState, { counted, restarted }: INumbering) {
  if ('children' in state) {
    for (const child of state.children) count(child, { counted, restarted })
    return
  }
  if (state.name === 'math-block') counted[NUMBERED_LINE] = (counted[NUMBERED_LINE] ?? 0) + countLines(state.text)
  const isHeading = state.name === 'atx-heading' || state.name === 'setext-heading'
  if (!isHeading && state.name !== 'math-block') return
  const counter = isHeading ? state.meta.level - 2 : EQUATION
  if (counter < 0) return
  counted[counter] = (counted[counter] ?? 0) + 1
  if (counter + 1 < EQUATION) {
    counted[counter + 1] = 0
    restarted[counter + 1] = true
  }
}

export const FIRST_NUMBERS: readonly number[] = COUNTERS.map(() => 0)

export function numbersAfter(numbers: readonly number[], { counted, restarted }: INumbering): number[] {
  return numbers.map((number, counter) => (restarted[counter] ? 0 : number) + (counted[counter] ?? 0))
}

/** An element that stands for blocks counts like them. */
export function countFor(element: HTMLElement, { counted, restarted }: INumbering) {
  const only = (isRestarted: boolean) =>
    COUNTERS.flatMap((name, counter) => (restarted[counter] === isRestarted ? [`${name} ${counted[counter]}`] : []))
  element.style.counterSet = only(true).join(' ')
  element.style.counterIncrement = only(false).join(' ')
}

/** For the property `counter-reset`. */
export function counterReset(numbers: readonly number[]): string {
  return COUNTERS.map((name, counter) => `${name} ${numbers[counter]}`).join(' ')
}
