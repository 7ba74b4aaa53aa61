/** The commits of a view may take this share of the time in which the user types. */
const COMMIT_SHARE = 1 / 30
/** Below the pause after which the store takes the typing for interrupted, and has the window stored. */
const LONGEST_DELAY = 500

/**
 * Hands a view's text to the store behind the frame that shows the change, and a long one not at every key.
 * Whoever needs the text now asks for it by "flush-active-editor".
 */
export class PendingCommit {
  #timer: ReturnType<typeof setTimeout> | undefined
  /** When the oldest change that waits was made. */
  #since = 0
  /** Milliseconds that the last one took. */
  #cost = 0

  constructor(private readonly commit: (since: number) => void) {}

  /** At once means: as soon as the frame is drawn. */
  schedule(isUrgent: boolean): void {
    const delay = isUrgent ? 0 : Math.min(this.#cost / COMMIT_SHARE, LONGEST_DELAY)
    if (this.#timer === undefined) {
      this.#since = performance.now()
      this.#timer = setTimeout(() => this.flush(), delay)
    } else if (performance.now() - this.#since > delay / 2) {
      // Right behind a key's frame there is most time until the next key, which would have to wait.
      requestAnimationFrame(() => setTimeout(() => this.flush()))
    }
  }

  flush(): void {
    if (this.#timer === undefined) return
    this.cancel()
    const start = performance.now()
    this.commit(this.#since)
    this.#cost = performance.now() - start
  }

  cancel(): void {
    clearTimeout(this.#timer)
    this.#timer = undefined
  }
}
