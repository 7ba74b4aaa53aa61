/** More would be kept than anybody undoes. */
const MAX_FORMS = 8

/**
 * The engine writes some things in a form of its own: a table gets even columns, a list its numbers. As long as
 * nobody has edited a document, or after everything was undone, its tab shall hold it as it was given.
 */
export class GivenForms {
  #byTab = new Map<string, Array<{ given: string; written: string }>>()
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
  }

  restore(id: string, written: string): string {
    if (this.#latest?.id === id) return this.#latest.text
    return this.#byTab.get(id)?.find((form) => form.written === written)?.given ?? written
  }

  forget(openTabs: ReadonlySet<string>): void {
    for (const id of this.#byTab.keys()) if (!openTabs.has(id)) this.#byTab.delete(id)
  }
}
