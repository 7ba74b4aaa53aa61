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
  #forms: IForm[] = []
  #end: IForm | null = null
  /** Given last. What the engine makes of it is only asked for when somebody edits it. */
  #latest: string | null = null
  /** The last known text, whose layout later ones take over. */
  #shown: IForm | null = null
  #layout: GivenText | null = null
  /** Another way to the same text, such as several steps of undo at once, may lay it out otherwise. */
  #versions: TextVersions | null = null
  /** What the tab last got from here. */
  #restored: string | null = null

  /** `layOut` compares a text with what the engine writes for it. */
  constructor(private readonly layOut: (form: IForm) => GivenText | null = () => null) {}

  give(text: string): void {
    this.#latest = text
  }

  /** Before the first edit of the text that was given last. */
  compare(write: () => string): void {
    if (this.#latest !== null) this.add(this.#latest, write())
  }

  add(given: string, written: string): void {
    this.#latest = null
    // Whoever has changed the text elsewhere may have laid it out anew: older versions would bring the old layout back.
    if (given !== this.#restored) this.#versions = null
    this.#show({ given, written })
    const others = this.#forms.filter((form) => form.written !== written)
    if (given !== written) others.push({ given, written })
    this.#forms = others.slice(-MAX_FORMS)
    const end = lineEndsOf(given)
    // A blank text has no end of its own.
    this.#end = { given: end === given ? lineEndsOf(written) : end, written: lineEndsOf(written) }
  }

  #show(form: IForm): void {
    this.#shown = form
    this.#layout = null
  }

  restore(written: string): string {
    this.#restored = this.#find(written)
    return this.#restored
  }

  #find(written: string): string {
    if (this.#latest !== null) return this.#latest
    const text = this.#withEnd(this.#inLayout(written))
    const given = this.#forms.find((form) => form.written === written)
    const known = given ?? this.#versions?.find(written)
    if (!known || known.given === text) return text
    this.#show(known)
    return known.given
  }

  #inLayout(written: string): string {
    if (!this.#shown || this.#shown.given === this.#shown.written) return written
    const before = this.#layout ?? this.layOut(this.#shown)
    if (!before) return written
    if (before.written !== written) {
      if (this.#layout && this.#restored !== null) {
        this.#versions ??= new TextVersions()
        this.#versions.add({ given: this.#restored, written: this.#layout.written })
      }
      this.#layout = before.after(written)
    }
    return (this.#layout ?? before).text
  }

  #withEnd(written: string): string {
    const ends = this.#end
    const end = lineEndsOf(written)
    // An empty paragraph at the end adds lines, and takes none away.
    if (!ends || ends.given === ends.written || (end !== ends.written && end.length >= ends.given.length))
      return written
    const text = written.slice(0, written.length - end.length)
    return text && text + ends.given
  }
}
