import { isEqual } from 'es-toolkit'
import type { IBlockState } from '../../types'
import { keyOf } from './pairs'
import type { IPart } from './parts'

/** Enough for all that can be undone, in lines. */
const MOST_REMEMBERED = 1_000_000

/** Blocks as they were: one that comes back, such as by undoing, looks as it did. */
export class FormerParts {
  #byKey = new Map<string, IPart[]>()
  #added: IPart[] = []
  #lines = 0

  add(part: IPart): void {
    const key = keyOf(part.state)
    this.#byKey.set(key, [part, ...(this.#byKey.get(key) ?? [])])
    this.#added.push(part)
    this.#lines += part.lines.length
    while (this.#lines > MOST_REMEMBERED) this.#forget(this.#added.shift()!)
  }

  #forget(part: IPart): void {
    const key = keyOf(part.state)
    const others = this.#byKey.get(key)?.filter((other) => other !== part) ?? []
    if (others.length > 0) this.#byKey.set(key, others)
    else this.#byKey.delete(key)
    this.#lines -= part.lines.length
  }

  /** Of several that are equal, as headings often are, it is the one that stood as near to the text above. */
  find(state: IBlockState, now?: IPart): IPart | undefined {
    const same = this.#byKey.get(keyOf(state))?.filter((part) => isEqual(part.state, state))
    return same?.find(({ gap }) => gap?.length === now?.gap?.length) ?? same?.[0]
  }
}
