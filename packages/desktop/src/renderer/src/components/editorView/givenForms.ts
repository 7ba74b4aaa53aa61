/** More would be kept than anybody undoes. */
const MAX_FORMS = 8

/**
 * The engine writes some things in a form of its own: a table gets even columns, a list its numbers. As long as
 * nobody has edited a document, or after everything was undone, its tab shall hold it as it was given.
 */
export class GivenForms {
  /** By tab, the given texts by what the engine writes for them. */
  #byTab = new Map<string, Map<string, string>>()
  /** Given last. What the engine makes of it is only asked for when somebody edits it. */
  #latest: { id: string; text: string } | null = null

  give(id: string, text: string): void {
    this.#latest = { id, text }
  }

  /** Before the first edit of the text that was given last. */
  compare(write: () => string): void {
    if (this.#latest) this.add(this.#latest.id, this.#latest.text, write())
  }

  add(id: string, text: string, written: string): void {
    this.#latest = null
    const forms = this.#byTab.get(id) ?? new Map<string, string>()
    forms.delete(written)
    if (text !== written) forms.set(written, text)
    const [oldest] = forms.keys()
    if (forms.size > MAX_FORMS && oldest !== undefined) forms.delete(oldest)
    this.#byTab.set(id, forms)
  }

  restore(id: string, written: string): string {
    if (this.#latest?.id === id) return this.#latest.text
    return this.#byTab.get(id)?.get(written) ?? written
  }

  forget(openTabs: ReadonlySet<string>): void {
    for (const id of this.#byTab.keys()) if (!openTabs.has(id)) this.#byTab.delete(id)
  }
}
