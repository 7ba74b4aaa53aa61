/** Reading and counting a text of this length takes less than a millisecond. */
const SHORT_TEXT = 200_000
const LONG_TEXT_DELAY = 150

/**
 * Hands a view's text to the store behind the frame that shows the change, and a long one not at every key.
 * Whoever needs the text now asks for it by "flush-active-editor".
 */
export class PendingCommit {
  #timer: ReturnType<typeof setTimeout> | undefined

  constructor(private readonly commit: () => void) {}

  schedule(textLength: number): void {
    this.#timer ??= setTimeout(() => this.flush(), textLength > SHORT_TEXT ? LONG_TEXT_DELAY : 0)
  }

  flush(): void {
    if (this.#timer === undefined) return
    this.cancel()
    this.commit()
  }

  cancel(): void {
    clearTimeout(this.#timer)
    this.#timer = undefined
  }
}
