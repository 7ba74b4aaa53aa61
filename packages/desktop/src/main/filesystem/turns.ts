import { resolve } from 'node:path'

/** Lets the work on one path run one after the other, in the order in which it was asked for. */
export class Turns {
  private readonly last = new Map<string, Promise<void>>()

  /** The paths are taken together, so two pieces of work can never wait for each other. */
  take<Result>(paths: readonly string[], work: () => Promise<Result>): Promise<Result> {
    const keys = paths.map((path) => resolve(path))
    const result = Promise.all(keys.map((key) => this.last.get(key))).then(work)
    const done: Promise<void> = result.then(
      () => this.leave(keys, done),
      () => this.leave(keys, done),
    )
    for (const key of keys) this.last.set(key, done)
    return result
  }

  private leave(keys: string[], done: Promise<void>): void {
    for (const key of keys) if (this.last.get(key) === done) this.last.delete(key)
  }
}
