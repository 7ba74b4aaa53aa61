/** Work that the user waits for, and that goes on when the last window has closed. */
const unfinished = new Set<Promise<unknown>>()

export function letFinish(work: Promise<unknown>): void {
  const done = work.catch(() => {}).finally(() => unfinished.delete(done))
  unfinished.add(done)
}

export async function allFinished(): Promise<void> {
  await Promise.all(unfinished)
}
