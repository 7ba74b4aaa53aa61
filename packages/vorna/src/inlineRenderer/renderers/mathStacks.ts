/** A height within a formula, in em. */
export const em = (length: string) => (length.endsWith('em') ? Number.parseFloat(length) : Number.NaN)
export const round = (length: number) => `${Number(length.toFixed(4))}em`

/**
 * What stands over one another in a formula, such as a fraction, is typeset as a table: hundreds of them fill the window,
 * and to lay out a table takes the browser several times as long as a box with the same lines in it.
 */
export function boxStacks(formula: DocumentFragment) {
  for (const table of formula.querySelectorAll<HTMLElement>('.vlist-t')) {
    // Drawn signs are placed in the lines of the table.
    if (!table.querySelector('svg')) boxStack(table)
  }
}

/** Heights are above and below the ground on which the formula stands, and its lines come from below or from above. */
export function readStack(table: HTMLElement) {
  const [above, below] = Array.from(table.children, (row) => row.querySelector<HTMLElement>(':scope > .vlist'))
  const lines = Array.from(above?.children ?? []) as HTMLElement[]
  const height = em(above?.style.height ?? '')
  const depth = below ? em(below.style.height) : 0
  return { lines, height, depth, tops: lines.map(({ style }) => em(style.top)) }
}

function boxStack(table: HTMLElement) {
  const { lines, height, depth, tops } = readStack(table)
  // A line's letters stand on the ground of its first box.
  const ground =
    (tops.at(-1) ?? Number.NaN) + em(lines.at(-1)?.querySelector<HTMLElement>(':scope > .pstrut')?.style.height ?? '')
  if (![height, depth, ground, ...tops].every(Number.isFinite)) return
  for (const [index, { style }] of lines.entries()) {
    style.top = ''
    style.marginTop = round(tops[index]! - (tops[index - 1] ?? -height))
  }
  table.className = 'vlist-t vlist vn-math-stack'
  table.style.height = round(height + depth)
  table.style.verticalAlign = round(-ground)
  table.replaceChildren(...lines)
}

/** A letter in a font, of which scripts are made. */
const LETTER = /^mord( math[a-z]+)?( mtight)?$/
const WRAPPER = /^mord( mtight)?$/

/** Leaves out elements that only group others or hold a margin. */
export function dropWrappers(formula: DocumentFragment) {
  for (const fraction of formula.querySelectorAll<HTMLElement>('.nulldelimiter + .mfrac')) {
    const { previousElementSibling: before, nextElementSibling: after } = fraction
    // In scripts these have a size of their own.
    if (before?.className !== 'mopen nulldelimiter' || after?.className !== 'mclose nulldelimiter') continue
    before.remove()
    after.remove()
    fraction.style.paddingInline = '0.12em'
  }
  for (const wrapper of formula.querySelectorAll<HTMLElement>('.mord')) {
    const { firstElementChild: only, childNodes } = wrapper
    if (only && childNodes.length === 1 && WRAPPER.test(wrapper.className) && !wrapper.hasAttribute('style'))
      wrapper.replaceWith(only)
  }
  for (const letter of formula.querySelectorAll<HTMLElement>('.sizing:not([style]) > .mord:only-child')) {
    const sized = letter.parentElement!
    if (letter.childElementCount > 0 || sized.childNodes.length > 1 || !LETTER.test(letter.className)) continue
    letter.classList.add(...sized.classList)
    sized.replaceWith(letter)
  }
}
