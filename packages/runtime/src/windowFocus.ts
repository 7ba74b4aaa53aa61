/** Whether a window has the focus. What the layer itself does to the focus for a moment is nobody's business. */
import type { Session } from './browser'

/** Nobody hears of a loss that is over sooner. */
const BLURS_AFTER = 50
/** Nor of one that is over by then, in the first second after a close was held back: that costs the page its focus. */
const BLURS_AFTER_CLOSE = 500

export class WindowFocus {
  isOn = false
  /** The page believes that it has it. */
  #isLent = false
  #lending: Promise<unknown> = Promise.resolve()
  #blurTimer: NodeJS.Timeout | undefined
  #heldBackAt = Number.NEGATIVE_INFINITY

  constructor(
    private readonly session: Session,
    private readonly changed: (isOn: boolean) => void,
  ) {}

  /** By the page. */
  told(isOn: boolean): void {
    if (this.#isLent) return
    clearTimeout(this.#blurTimer)
    if (isOn === this.isOn) return
    const change = () => {
      this.isOn = isOn
      this.changed(isOn)
    }
    const hasHeldBack = performance.now() - this.#heldBackAt < 1000
    if (isOn) change()
    else this.#blurTimer = setTimeout(change, hasHeldBack ? BLURS_AFTER_CLOSE : BLURS_AFTER)
  }

  closeHeldBack(): void {
    this.#heldBackAt = performance.now()
  }

  /** Some of the browser's services answer only to the page that has the focus. It is lent for one work at a time. */
  lend<T>(work: () => Promise<T>): Promise<T> {
    const lent = this.#lending.then(async () => {
      if (await this.#isInPage()) return work()
      this.#isLent = true
      try {
        await this.session.send('Emulation.setFocusEmulationEnabled', { enabled: true })
        return await work()
      } finally {
        await this.session.send('Emulation.setFocusEmulationEnabled', { enabled: false })
        const isOn = await this.#isInPage()
        this.#isLent = false
        this.told(isOn)
      }
    })
    this.#lending = lent.catch(() => undefined)
    return lent
  }

  end(): void {
    clearTimeout(this.#blurTimer)
    this.isOn = false
  }

  async #isInPage(): Promise<boolean> {
    const { result } = await this.session.send('Runtime.evaluate', { expression: 'document.hasFocus()' })
    return result.value === true
  }
}
