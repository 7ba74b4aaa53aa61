/** Formulas are typeset by a library that arrives with the first of them: a page of plain prose never loads it. */
export type Typesetter = typeof import('katex').default

let loading: Promise<Typesetter> | null = null
let loaded: Typesetter | null = null

/** Null until somebody has loaded it. */
export const typesetter = (): Typesetter | null => loaded

/** Those that nearly every formula is set in. */
const FONTS = ['1em KaTeX_Main', 'italic 1em KaTeX_Math', '1em KaTeX_Size1', '1em KaTeX_Size2']
/** Of the text that can be in view when it opens. */
const BEGINNING = 20_000

/** For whoever shows a text at once with its formulas, so that they push nothing away. Null if there is none to wait for. */
export function loadFormulas(markdown: string): Promise<void> | null {
  if (loaded || !/\$\$|\$[^\s$][^$\n]*\$|^ {0,3}[`~]{3,} *math/m.test(markdown.slice(0, BEGINNING))) return null
  const fonts = FONTS.map((font) => document.fonts.load(font))
  return Promise.allSettled([loadTypesetter(), ...fonts]).then(() => {})
}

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
