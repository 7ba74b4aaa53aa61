/** Numbers of formulas, which count through a document, and the places that refer to them by name. */
import { isEqual } from 'es-toolkit'
import type { IBlockState } from '../types'

const PARTS =
  /\\begin\s*\{(?<opened>\w+\*?)\}|\\end\s*\{\w+\*?\}|(?<row>\\\\)|\\tag\*?\s*\{(?<tag>[^{}]*)\}|(?<silent>\\(?:notag|nonumber)(?![a-z]))|\\label\s*\{(?<label>[^{}]*)\}/gi
/** Of these, each line has a number. */
const NUMBERED = ['equation', 'align', 'alignat', 'gather']
const REFERENCE = /\\(eq)?ref\s*\{([^{}]*)\}/g

export class Equations {
  /** What is read in the place of a name. */
  readonly numbers = new Map<string, string>()
  #count = 0

  /** Reads the next formula of the document, and gives it with its numbers as tags. */
  add(formula: string): string {
    if (!/\\(?:begin|tag)\b/.test(formula)) return formula
    let written = ''
    let end = 0
    let depth = 0
    let isNumbered = false
    let line = { start: 0, number: '', isSilent: false, labels: [] as string[] }
    const endLine = (at: number) => {
      if (isNumbered && !line.number && !line.isSilent && formula.slice(line.start, at).trim()) {
        line.number = String(++this.#count)
        written += `${formula.slice(end, at).trimEnd()} \\tag{${line.number}}`
        end = at
      }
      if (line.number) for (const label of line.labels) this.numbers.set(label, line.number)
      line = { start: at, number: '', isSilent: false, labels: [] }
    }
    for (const { 0: part, index, groups = {} } of formula.matchAll(PARTS)) {
      const { opened, row, tag, silent, label } = groups
      if (opened !== undefined && ++depth === 1) {
        isNumbered = NUMBERED.includes(opened)
        line.start = index + part.length
      } else if (row !== undefined && depth === 1) {
        endLine(index)
        line.start = index + part.length
      } else if (tag !== undefined) line.number = tag
      else if (silent !== undefined) line.isSilent = true
      else if (label !== undefined) line.labels.push(label)
      else if (part.startsWith('\\end') && --depth === 0) {
        endLine(index)
        isNumbered = false
      }
    }
    endLine(formula.length)
    return written + formula.slice(end)
  }

  /** A formula with numbers in the place of the names that are known. */
  resolve(formula: string): string {
    return formula.replace(REFERENCE, (reference, isEquation, name) => {
      const number = this.numbers.get(name)
      if (number === undefined) return reference
      return isEquation ? `\\text{(${number})}` : `\\text{${number}}`
    })
  }
}

const formulasIn = (states: readonly IBlockState[]): string[] =>
  states.flatMap((state) => {
    if ('children' in state) return formulasIn(state.children)
    return state.name === 'math-block' ? [state.text] : []
  })

/** The equations of a document after a change of some of its blocks: the same ones where no name leads elsewhere. */
export function equationsAfter(
  known: Equations,
  changed: ReadonlyArray<readonly IBlockState[]>,
  document: readonly IBlockState[],
): Equations {
  if (!changed.some((states) => formulasIn(states).some((formula) => /\\(?:begin|tag)\b/.test(formula)))) return known
  const equations = new Equations()
  for (const formula of formulasIn(document)) equations.add(formula)
  return isEqual(equations.numbers, known.numbers) ? known : equations
}
