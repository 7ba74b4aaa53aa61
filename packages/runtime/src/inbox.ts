/** What one document sends, in its order: long messages come in parts, and synchronous questions overtake them. */
import { PartReader } from './parts'

export class Inbox {
  #received = 0
  #parts = new PartReader()
  #overtaking: { after: number; go(): void }[] = []

  /** Hands over the message that this completes, if it does. */
  receive(text: string, take: (message: string) => void): void {
    const message = this.#parts.read(text)
    if (message === null) return
    this.#received++
    take(message)
    for (const question of this.#overtaking.splice(0)) {
      if (question.after <= this.#received) question.go()
      else this.#overtaking.push(question)
    }
  }

  /** Settled when so many messages have come. */
  async reaches(after: number): Promise<void> {
    if (this.#received < after) await new Promise<void>((go) => this.#overtaking.push({ after, go }))
  }
}
