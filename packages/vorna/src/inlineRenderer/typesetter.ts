/** Formulas are typeset by a library that arrives with the first of them: a page of plain prose never loads it. */
import type { KatexOptions } from 'katex'
import { escapeHTML } from '../utils/text'

export interface Typesetter {
  /** The markup of a formula. Throws what is wrong with it, unless it may show that. */
  renderToString(formula: string, options?: KatexOptions): string
}

/**
 * Nothing ends a formula that is being typeset, and a few macros can ask for any amount of work. Each word becomes some
 * ten elements, so this many hold the window up for a second. Two pages of formula stay below both.
 */
const MAX_WORDS = 8000
/** A single word can be as long, and letters of it are joined one by one. */
const MAX_LENGTH = 40_000
/** Fractions, scripts, columns: laying out a line of them takes the square of their number. */
const MAX_STACKS = 1000
/** Of elements in one another, which take as long. A fraction is seven of them. */
const MAX_DEPTH = 500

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
      loaded = { renderToString: withLimits(katex.renderToString) }
      return loaded
    },
    (error: unknown) => {
      loading = null
      throw error
    },
  )
  return loading
}

/** Papers name their formulas. The name itself is not shown, and whoever refers to it reads it in the place of a number. */
const withoutLabels = (formula: string): string =>
  formula.replace(/\\label\s*\{[^{}]*\}/g, '').replace(/\\(eq)?ref\s*\{([^{}]*)\}/g, (_, isEquation, name: string) => {
    const shown = `\\text{${name.replace(/[_#$%&]/g, '\\$&')}}`
    return isEquation ? `(${shown})` : shown
  })

function withLimits(typeset: Typesetter['renderToString']): Typesetter['renderToString'] {
  return (formula, options) => {
    try {
      if (formula.length > MAX_LENGTH) throw tooLarge()
      const markup = typeset(withoutLabels(formula), { ...options, macros: countedMacros() })
      if (markup.split('class="vlist-t').length > MAX_STACKS || isTooDeep(markup)) throw tooLarge()
      return markup
    } catch (error) {
      if (options?.throwOnError !== false) throw error
      return `<span class="katex-error">${escapeHTML(formula)}</span>`
    }
  }
}

const tooLarge = () => new Error('The formula is too large to be shown.')

function isTooDeep(markup: string): boolean {
  let depth = 0
  for (const [tag] of markup.matchAll(/<[^>]*>/g)) {
    if (tag.startsWith('</')) depth--
    else if (!tag.endsWith('/>') && ++depth > MAX_DEPTH) return true
  }
  return false
}

/** Each word of a formula is looked up here, those that its macros write too. */
function countedMacros(): Record<string, string> {
  let words = 0
  let columns = 0
  return new Proxy<Record<string, string>>(
    {},
    {
      getOwnPropertyDescriptor(macros, name) {
        if (name === '&') columns++
        else if (name === '\\\\') columns = 0
        if (++words > MAX_WORDS || columns > MAX_STACKS) throw tooLarge()
        return Reflect.getOwnPropertyDescriptor(macros, name)
      },
    },
  )
}
