import { extentOf } from '../offscreen/extent'
import type { IBlockState } from '../types'

/** Hands out blocks that are known already in stretches, as the reader of a long text does. */
export class StateReader {
  #at = 0

  constructor(private readonly states: readonly IBlockState[]) {}

  get isDone(): boolean {
    return this.#at === this.states.length
  }

  read(size: number): IBlockState[] {
    const start = this.#at
    let characters = 0
    for (const state of this.states.slice(start)) {
      if (characters >= size) break
      characters += extentOf(state).characters
      this.#at += 1
    }
    return this.states.slice(start, this.#at)
  }
}
