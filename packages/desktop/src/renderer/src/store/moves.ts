/**
 * After a move, addresses in many documents change. Another move waits for the end of that: the documents would be gone
 * from where they are looked for.
 */
let last: Promise<void> = Promise.resolve()

export const moveIsFollowed = (): Promise<void> => last

export function followMove(follow: () => Promise<void>): void {
  last = last
    .then(follow)
    .catch((error: unknown) => console.error('The addresses of something moved could not be changed:', error))
}
