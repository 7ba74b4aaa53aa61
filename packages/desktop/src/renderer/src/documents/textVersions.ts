import { commonEnds } from '../util/commonEnds'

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
/** Letters in all steps: one that changes a book from end to end holds most of it. */
const MAX_LENGTH = 20_000_000
/** Letters beside a change that belong to its step. By them alone nearly every other text of the same length differs. */
const MARGIN = 20

function stepBack(text: string, before: string): IStep {
  const { head, tail } = commonEnds(text, before)
  const start = Math.max(0, head - MARGIN)
  const rest = Math.max(0, tail - MARGIN)
  // By itself a part would keep the whole text in memory.
  const words = ` ${before.slice(start, before.length - rest)}`.slice(1)
  return { start, end: text.length - rest, words, length: before.length }
}

const sizeOf = ({ given, written }: Record<keyof IForm, IStep>) => given.words.length + written.words.length

type Part = Omit<IStep, 'length'>

const apply = (text: string, { start, end, words }: Part) => text.slice(0, start) + words + text.slice(end)

/** One part of the text in place of two. Copying a book for every step would hold up the typing. */
function join(text: string, part: Part, next: Part): Part {
  const start = Math.min(part.start, next.start)
  const further = Math.max(0, next.end - part.start - part.words.length)
  const end = part.end + further
  const words = text.slice(start, part.start) + part.words + text.slice(part.end, end)
  return { start, end, words: apply(words, { ...next, start: next.start - start, end: next.end - start }) }
}

function isResult(written: string, text: string, { start, end, words }: Part): boolean {
  const wordsEnd = start + words.length
  return (
    written.slice(start, wordsEnd) === words &&
    written.slice(0, start) === text.slice(0, start) &&
    written.slice(wordsEnd) === text.slice(end)
  )
}

/** The texts that a document has had. Only the last one is held whole, so that those of a book take little memory. */
export class TextVersions {
  #last: IForm | null = null
  #steps: Array<Record<keyof IForm, IStep>> = []
  #length = 0

  add(form: IForm): void {
    const last = this.#last
    this.#last = form
    if (!last) return
    const step = { given: stepBack(form.given, last.given), written: stepBack(form.written, last.written) }
    this.#steps.push(step)
    this.#length += sizeOf(step)
    while (this.#steps.length > MAX_STEPS || this.#length > MAX_LENGTH) this.#length -= sizeOf(this.#steps.shift()!)
  }

  find(written: string): IForm | undefined {
    const last = this.#last
    if (!last || last.written === written) return last ?? undefined
    let reached = this.#steps.length
    let parts: Record<keyof IForm, Part> | undefined
    for (let index = reached - 1; index >= 0; index--) {
      const { start, words, length } = this.#steps[index]!.written
      if (length !== written.length || !written.startsWith(words, start)) continue
      while (reached > index) {
        const step = this.#steps[--reached]!
        parts = parts
          ? {
              given: join(last.given, parts.given, step.given),
              written: join(last.written, parts.written, step.written),
            }
          : step
      }
      if (parts && isResult(written, last.written, parts.written))
        return { given: apply(last.given, parts.given), written }
    }
    return undefined
  }
}
