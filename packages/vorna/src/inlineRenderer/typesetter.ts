/** Formulas are typeset by a library that arrives with the first of them: a page of plain prose never loads it. */
export type Typesetter = typeof import('katex').default

let loading: Promise<Typesetter> | null = null
let loaded: Typesetter | null = null

/** Null until somebody has loaded it. */
export const typesetter = (): Typesetter | null => loaded

export function loadTypesetter(): Promise<Typesetter> {
  loading ??= import('katex').then(
    ({ default: katex }) => {
      loaded = katex
      return katex
    },
    (error: unknown) => {
      loading = null
      throw error
    },
  )
  return loading
}
