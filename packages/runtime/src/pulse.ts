/** Whether a window's page answers. One that hangs does not say so, and is asked now and then. */

const ASK_EVERY = 5000
/** How long it may be silent before it counts as hanging. */
const HANGS_AFTER = 10_000

export class Pulse {
  isHanging = false
  /** By a dialog of the browser or the system, which is no fault of the page. */
  isBlocked = false
  #askedAt: number | null = null
  #timer: NodeJS.Timeout | undefined

  constructor(
    private readonly ask: () => Promise<unknown>,
    private readonly changed: (isHanging: boolean) => void,
  ) {}

  start(): void {
    this.#timer ??= setInterval(() => this.#beat(), ASK_EVERY).unref()
  }

  end(): void {
    clearInterval(this.#timer)
    this.isHanging = false
  }

  #beat(): void {
    if (this.isBlocked) return
    const now = performance.now()
    if (this.#askedAt === null) {
      this.#askedAt = now
      const answered = () => {
        this.#askedAt = null
        this.#tell(false)
      }
      this.ask().then(answered, answered)
    } else if (now - this.#askedAt > HANGS_AFTER) this.#tell(true)
  }

  #tell(isHanging: boolean): void {
    if (isHanging === this.isHanging) return
    this.isHanging = isHanging
    this.changed(isHanging)
  }
}
