import type { GivenText } from 'vorna'
import { type IForm, TextVersions } from './textVersions'

/** More would be kept than anybody undoes. */
const MAX_FORMS = 8

/** No regular expression: it would look for them in the whole text. */
function lineEndsOf(text: string): string {
  let start = text.length
  while (text[start - 1] === '\n') start -= 1
  return text.slice(start)
}

/**
 * The engine writes every document in one layout. A tab shall hold its own as it was given: as long as nobody has
 * edited it, after everything was undone, and around whatever was edited. The empty lines at its end, which no view of
 * the engine shows, stay through every edit.
 */
export class GivenForms {
  #byTab = new Map<string, IForm[]>()
  #ends = new Map<string, IForm>()
  /** Given last. What the engine makes of it is only asked for when somebody edits it. */
  #latest: { id: string; text: string } | null = null
  /** The last known text of the shown tab, whose layout later ones take over. */
  #shown: IForm | null = null
  #layout: GivenText | null = null
  /** By tab. Another way to the same text, such as several steps of undo at once, may lay it out otherwise. */
  #versions = new Map<string, TextVersions>()
  /** By tab, what it last got from here. */
  #restored = new Map<string, string>()

  /** `layOut` compares a text with what the engine writes for it. */
  constructor(private readonly layOut: (form: IForm) => GivenText | null = () => null) {}

  give(id: string, text: string): void {
    this.#latest = { id, text }
  }

  /** Before the first edit of the text that was given last. */
  compare(write: () => string): void {
    if (this.#latest) this.add(this.#latest.id, this.#latest.text, write())
  }

  add(id: string, given: string, written: string): void {
    this.#latest = null
    // Whoever has changed the text elsewhere may have laid it out anew: older versions would bring the old layout back.
    if (given !== this.#restored.get(id)) this.#versions.delete(id)
    this.#show({ given, written })
    const others = (this.#byTab.get(id) ?? []).filter((form) => form.written !== written)
    if (given !== written) others.push({ given, written })
    this.#byTab.set(id, others.slice(-MAX_FORMS))
    const end = lineEndsOf(given)
    // A blank text has no end of its own.
    this.#ends.set(id, { given: end === given ? lineEndsOf(written) : end, written: lineEndsOf(written) })
  }

  #show(form: IForm): void {
    this.#shown = form
    this.#layout = null
  }

  restore(id: string, written: string): string {
    const text = this.#find(id, written)
    this.#restored.set(id, text)
    return text
  }

  #find(id: string, written: string): string {
    if (this.#latest?.id === id) return this.#latest.text
    const text = this.#withEnd(id, this.#inLayout(id, written))
    const given = this.#byTab.get(id)?.find((form) => form.written === written)
    const known = given ?? this.#versions.get(id)?.find(written)
    if (!known || known.given === text) return text
    this.#show(known)
    return known.given
  }

  #inLayout(id: string, written: string): string {
    if (!this.#shown || this.#shown.given === this.#shown.written) return written
    const before = this.#layout ?? this.layOut(this.#shown)
    if (!before) return written
    if (before.written !== written) {
      const given = this.#restored.get(id)
      if (this.#layout && given !== undefined) this.#remember(id, { given, written: this.#layout.written })
      this.#layout = before.after(written)
    }
    return (this.#layout ?? before).text
  }

  #remember(id: string, form: IForm): void {
    const versions = this.#versions.get(id) ?? new TextVersions()
    this.#versions.set(id, versions)
    versions.add(form)
  }

  #withEnd(id: string, written: string): string {
    const ends = this.#ends.get(id)
    const end = lineEndsOf(written)
    // An empty paragraph at the end adds lines, and takes none away.
    if (!ends || ends.given === ends.written || (end !== ends.written && end.length >= ends.given.length))
      return written
    const text = written.slice(0, written.length - end.length)
    return text && text + ends.given
  }

  forget(openTabs: ReadonlySet<string>): void {
    for (const id of this.#ends.keys()) {
      if (openTabs.has(id)) continue
      this.#byTab.delete(id)
      this.#versions.delete(id)
      this.#restored.delete(id)
      this.#ends.delete(id)
    }
  }
}
