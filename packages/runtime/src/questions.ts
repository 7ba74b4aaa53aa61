/** What the layer asks the user in a window. The isolated script draws it, and tells step by step what is done there. */
import type { FromHost, ToHost } from './inject/contract'

interface Asked {
  hear(message: FromHost): void
  giveUp(): void
}

export class Questions {
  #open = new Map<ToHost, Asked>()

  constructor(private readonly tell: (question: ToHost) => void) {}

  /** Stands until `answer` gives something for a message of the script. Null when the window closed under it. */
  ask<T>(question: ToHost, answer: (message: FromHost) => T | undefined | Promise<T | undefined>): Promise<T | null> {
    const answered = new Promise<T | null>((resolve, reject) => {
      const hear = async (message: FromHost) => {
        const found = await answer(message)
        if (found !== undefined) resolve(found)
      }
      this.#open.set(question, { hear: (message) => hear(message).catch(reject), giveUp: () => resolve(null) })
      this.tell(question)
    })
    return answered.finally(() => this.#open.delete(question))
  }

  hear(message: FromHost): void {
    for (const { hear } of [...this.#open.values()]) hear(message)
  }

  /** The document that showed them has gone, and another one is there. */
  askAgain(): void {
    for (const question of this.#open.keys()) this.tell(question)
  }

  end(): void {
    for (const { giveUp } of this.#open.values()) giveUp()
  }
}
