import { random } from './random'

/** Random choices that come back with their seed. */
export function choices(seed: number) {
  const next = random(seed)
  const below = (limit: number) => Math.floor(next() * limit)
  const pick = <T>(from: readonly T[]): T => {
    const choice = from[below(from.length)]
    if (choice === undefined) throw new Error('Nothing to choose from')
    return choice
  }
  return { below, pick }
}
