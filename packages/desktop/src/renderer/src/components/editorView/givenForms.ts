/** More would be kept than anybody undoes. */
const MAX_FORMS = 8

const lineEndsOf = (text: string): string => /\n*$/.exec(text)?.[0] ?? ''

/**
 * The engine writes some things in a form of its own: a table gets even columns, a list its numbers. As long as
 * nobody has edited a document, or after everything was undone, its tab shall hold it as it was given. The empty lines
 * at its end, which no view of the engine shows, stay through every edit.
 */
export class GivenForms {
  #byTab = new Map<string, Array<{ given: string; written: string }>>()
  #ends = new Map<string, { given: string; written: string }>()
  /** Given last. What the engine makes of it is only asked for when somebody edits it. */
  #latest: { id: string; text: string } | null = null

  give(id: string, text: string): void {
    this.#latest = { id, text }
  }

  /** Before the first edit of the text that was given last. */
  compare(write: () => string): void {
    if (this.#latest) this.add(this.#latest.id, this.#latest.text, write())
  }

  add(id: string, given: string, written: string): void {
    this.#latest = null
    const others = (this.#byTab.get(id) ?? []).filter((form) => form.written !== written)
    if (given !== written) others.push({ given, written })
    this.#byTab.set(id, others.slice(-MAX_FORMS))
    const end = lineEndsOf(given)
    // A blank text has no end of its own.
    this.#ends.set(id, { given: end === given ? lineEndsOf(written) : end, written: lineEndsOf(written) })
  }

  restore(id: string, written: string): string {
    if (this.#latest?.id === id) return this.#latest.text
    return this.#byTab.get(id)?.find((form) => form.written === written)?.given ?? this.#withEnd(id, written)
  }

  #withEnd(id: string, written: string): string {
    const ends = this.#ends.get(id)
    if (!ends || ends.given === ends.written || lineEndsOf(written) !== ends.written) return written
    const text = written.slice(0, written.length - ends.written.length)
    return text && text + ends.given
  }

  forget(openTabs: ReadonlySet<string>): void {
    for (const id of this.#ends.keys()) {
      if (openTabs.has(id)) continue
      this.#byTab.delete(id)
      this.#ends.delete(id)
    }
  }
}
