/** A height within a formula, in em. */
const em = (length: string) => (length.endsWith('em') ? Number.parseFloat(length) : Number.NaN)
const round = (length: number) => `${Number(length.toFixed(4))}em`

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

function boxStack(table: HTMLElement) {
  const [above, below] = Array.from(table.children, (row) => row.querySelector<HTMLElement>(':scope > .vlist'))
  const lines = Array.from(above?.children ?? []) as HTMLElement[]
  const height = em(above?.style.height ?? '')
  const depth = below ? em(below.style.height) : 0
  const tops = lines.map(({ style }) => em(style.top))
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
