import { changeBetween } from 'vorna'

/** A text as it was given, and what the engine writes for it. */
export interface IForm {
  given: string
  written: string
}

/** What turns a text back into the one before it. */
interface IStep {
  start: number
  end: number
  words: string
  /** Of the whole text before. */
  length: number
}

/** A step of undo takes in several: those of one word, or of a second. */
const MAX_STEPS = 1000

function stepBack(text: string, before: string): IStep {
  const { start, end, growth } = changeBetween(text, before)
  // By itself a part would keep the whole text in memory.
  const words = ` ${before.slice(start, end + growth)}`.slice(1)
  return { start, end, words, length: before.length }
}

const takeBack = (text: string, { start, end, words }: IStep) => text.slice(0, start) + words + text.slice(end)

/** The texts that a document has had. Only the last one is held whole, so that those of a book take little memory. */
export class TextVersions {
  #last: IForm | null = null
  #steps: Array<{ given: IStep; written: IStep }> = []

  add(form: IForm): void {
    const last = this.#last
    this.#last = form
    if (!last) return
    this.#steps.push({ given: stepBack(form.given, last.given), written: stepBack(form.written, last.written) })
    if (this.#steps.length > MAX_STEPS) this.#steps.shift()
  }

  find(written: string): IForm | undefined {
    let form = this.#last
    if (!form || form.written === written) return form ?? undefined
    let reached = this.#steps.length
    for (let index = reached - 1; index >= 0; index--) {
      const { start, words, length } = this.#steps[index]!.written
      if (length !== written.length || !written.startsWith(words, start)) continue
      while (reached > index) {
        const step = this.#steps[--reached]!
        form = { given: takeBack(form.given, step.given), written: takeBack(form.written, step.written) }
      }
      if (form.written === written) return form
    }
    return undefined
  }
}
