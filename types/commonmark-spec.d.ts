/**
 * Gives the package's list of examples its type, for reading only.
 */
declare module 'commonmark-spec' {
  export const tests: ReadonlyArray<{ markdown: string; html: string; section: string; number: number }>
}
