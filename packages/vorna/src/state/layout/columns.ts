/** Where the lines of quotes and lists begin, for the writer and for their author. */

interface IMark {
  marker: string
  /** What stands between it and the text. */
  space: string
}

/** How a line begins: lists in lists can do so on one. */
export interface IStart {
  indent: string
  marks: readonly IMark[]
  words: string
}

const MARK = /^([-+*]|\d{1,9}[.)])(?:([ \t][ \t>]*)|$)/
const BREAK = /^[ \t>]*([-*_])(?:[ \t]*\1){2,}[ \t]*$/

export function startOf(line: string): IStart {
  const [indent = ''] = /^[ \t>]*/.exec(line) ?? []
  const marks: IMark[] = []
  let words = line.slice(indent.length)
  for (let mark = BREAK.exec(line) ? null : MARK.exec(words); mark; mark = MARK.exec(words)) {
    const [start, marker = '', space = ''] = mark
    // Further in stands code.
    const isCode = !space.includes('>') && start.length < words.length && widthOf(space) > 4
    marks.push({ marker, space: isCode ? ' ' : space })
    words = words.slice(isCode ? marker.length + 1 : start.length)
  }
  return { indent, marks, words }
}

export const widthOf = (space: string, start = 0): number => {
  let column = start
  for (const character of space) column += character === '\t' ? 4 - (column % 4) : 1
  return column - start
}

/** Of a line's start what belongs to a column. */
export function leadIn(line: string, column: string): string {
  const width = widthOf(column)
  let lead = ''
  for (const sign of startOf(line).indent) {
    if (widthOf(lead + sign) > width) break
    lead += sign
  }
  return lead
}

/** How far in something stands. */
export interface IColumn {
  written: string
  own: string
  /** Of the items of a list, what stands between marker and text. */
  space?: string
}

/** Where each marker of a line stands, and at last the text. */
export function columnsIn(line: string): Array<{ start: string; space?: string }> {
  const { indent, marks, words } = startOf(line)
  // The first space behind the mark of a quote belongs to it.
  let start = marks.length > 0 ? indent.replace(/>$/, '> ') : indent
  const columns = marks.map(({ marker, space }, index) => {
    const column = { start: index > 0 ? start : indent, space }
    start += ' '.repeat(marker.length) + (words || index < marks.length - 1 ? space : ' ')
    return column
  })
  return [...columns, { start }]
}

/** What the items above have for a column: there stands what belongs to them. */
export class Columns {
  #open: IColumn[] = []
  private readonly lists = new Map<string, IColumn>()

  constructor(private readonly former?: Columns) {}

  /** Where a line belongs. */
  at(line: string): IColumn {
    const { indent, marks } = startOf(line)
    const column = this.#open.findLast(
      ({ written, space }) =>
        indent.startsWith(written) && (space === undefined || (marks.length > 0 && written === indent)),
    )
    return column ?? { written: '', own: '' }
  }

  /** The same for a line that is new there: a list begins where it did, or as far in as others do. */
  newAt(line: string, before?: string): IColumn {
    const column = this.at(line)
    const { indent, marks } = startOf(line)
    if (marks.length === 0 || column.space !== undefined) return column
    const own = [before, this.former?.lists.get(indent)?.own].find((own) => {
      const further = own === undefined ? -1 : widthOf(own) - widthOf(column.own)
      return further >= 0 && further < 4
    })
    return own === undefined ? column : { written: indent, own }
  }

  add(written: string, own: string): void {
    const others = columnsIn(own)
    const { indent } = startOf(written)
    this.#open = this.#open.filter((column) => indent.startsWith(column.written))
    for (const [index, { start }] of columnsIn(written).entries()) {
      const other = others[index]
      if (!other) continue
      const column = { written: start, own: other.start }
      // What stands behind a marker can be another one.
      if (index > 0 || other.space === undefined) this.#push(column)
      if (other.space === undefined) continue
      const list = { ...column, space: other.space }
      this.#push(list)
      if (!this.lists.has(start)) this.lists.set(start, list)
    }
  }

  #push(column: IColumn): void {
    const isOther = ({ written, space }: IColumn) =>
      written !== column.written || (space === undefined) !== (column.space === undefined)
    this.#open = [...this.#open.filter(isOther), column]
  }

  newLine(line: string, { written, own, space }: IColumn): string {
    const { indent, marks, words } = startOf(line)
    const usual = space ?? this.former?.lists.get(indent)?.space ?? this.#open.findLast(({ space }) => space)?.space
    return (
      own +
      indent.slice(written.length) +
      marks
        .map((mark) => mark.marker + (words && !mark.space.includes('>') ? usual || mark.space : mark.space))
        .join('') +
      words
    )
  }
}
