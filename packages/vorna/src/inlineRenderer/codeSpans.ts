const LINE_END = /[\n\r\u2028\u2029]/g

/** How long the code spans of a text are. The pattern goes to the end of the line and back for each of many "`". */
export class CodeSpans {
  /** The line that was looked at last. */
  #line = { start: 0, end: -1 }

  constructor(private readonly text: string) {}

  /** What the rule `inline_code` finds at a "`"; zero for none. It may end with the last marker of the line. */
  length(index: number): number {
    const { text } = this
    for (const marker of ['```', '``', '`']) {
      if (!text.startsWith(marker, index)) continue
      const start = index + marker.length
      const next = text.indexOf('`', start)
      if (next > start && text.startsWith(marker, next)) return next + marker.length - index
      const last = text.lastIndexOf(marker, this.#lineEnd(start) - marker.length)
      if (last >= start + 2) return last + marker.length - index
    }
    return 0
  }

  #lineEnd(index: number): number {
    const { start, end } = this.#line
    if (start <= index && index <= end) return end
    LINE_END.lastIndex = index
    this.#line = { start: index, end: LINE_END.exec(this.text)?.index ?? this.text.length }
    return this.#line.end
  }
}
