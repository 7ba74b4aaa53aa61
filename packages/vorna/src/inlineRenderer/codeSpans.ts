const LINE_END = /[\n\r\u2028\u2029]/g

interface ICodeSpan {
  marker: string
  length: number
}

/** The code spans of a text. The pattern goes to the end of the line and back for each of many "`". */
export class CodeSpans {
  /** The line that was looked at last. */
  #line = { start: 0, end: -1 }

  constructor(private readonly text: string) {}

  /** What the rule `inline_code` finds at a "`". It may end with the last marker of the line. */
  at(index: number): ICodeSpan | null {
    const { text } = this
    for (const marker of ['```', '``', '`']) {
      if (!text.startsWith(marker, index)) continue
      const start = index + marker.length
      const next = text.indexOf('`', start)
      if (next > start && text.startsWith(marker, next)) return { marker, length: next + marker.length - index }
      const last = text.lastIndexOf(marker, this.#lineEnd(start) - marker.length)
      if (last >= start + 2) return { marker, length: last + marker.length - index }
    }
    return null
  }

  #lineEnd(index: number): number {
    const { start, end } = this.#line
    if (start <= index && index <= end) return end
    LINE_END.lastIndex = index
    this.#line = { start: index, end: LINE_END.exec(this.text)?.index ?? this.text.length }
    return this.#line.end
  }
}
