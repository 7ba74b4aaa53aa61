import { em, readStack, round } from './mathStacks'

/** How large letters are, by the number in the class that sizes them. */
const SIZES = [0.5, 0.6, 0.7, 0.8, 0.9, 1, 1.2, 1.44, 1.728, 2.074, 2.488]
const SIZING = /\bsizing reset-size(\d+) size(\d+)\b/
/** Classes of what stands on the ground of its line, no higher than letters do: all else keeps its boxes. */
const LETTERS = /^(m(ord|bin|rel|punct|open|close|inner|space|tight|ath[a-z]+) ?)+$/
/** In em: with half of the line, what letters need above their ground. The style gives the first line as much. */
const ASCENT = 0.45
/** In em: the browser cuts lengths off at a 64th of a pixel. With half of that they are rounded. */
const HALF = 0.0004
/** In em: what was rounded must not make rows higher than the strut beside them, or the line would grow. */
const HAIR = 0.001

/**
 * Two rows of letters, such as most fractions are, become two lines of text in one element: the browser's work at each
 * key grows with the elements of all formulas in the window.
 */
export function joinRows(formula: DocumentFragment) {
  for (const table of formula.querySelectorAll<HTMLElement>('.vlist-t')) {
    const rows = rowsIn(table)
    if (!rows) continue
    const fraction = table.parentElement
    if (fraction?.className !== 'mfrac' || fraction.childElementCount > 1) table.replaceWith(rows)
    else fraction.replaceWith(rows)
  }
}

function rowsIn(table: HTMLElement): HTMLElement | null {
  const { lines, height, depth, tops } = readStack(table)
  // Those of a matrix come from above.
  if (tops[0]! < tops.at(-1)!) {
    lines.reverse()
    tops.reverse()
  }
  // How far the ground of each is above that of the whole.
  const grounds = lines.map(({ firstElementChild: strut }, index) =>
    strut instanceof HTMLElement ? -tops[index]! - em(strut.style.height) : Number.NaN,
  )
  const contents = lines.map(({ lastElementChild }) => lastElementChild as HTMLElement)
  const rule = contents[1]?.classList.contains('frac-line') ? contents[1] : null
  const [below, above] = rule ? [contents[0], contents[2]] : contents
  // An empty line would be none.
  if (!below?.textContent || !above?.textContent || lines.length !== (rule ? 3 : 2)) return null
  if (![height, depth, ...grounds].every(Number.isFinite)) return null
  const sizing = SIZING.exec(below.className)
  if (SIZING.exec(above.className)?.[0] !== sizing?.[0] || !isPlain(below) || !isPlain(above)) return null
  const margins = lines.map(({ style }) => `${em(style.marginLeft || '0em')} ${em(style.marginRight || '0em')}`)
  if (!rule && (margins[0] !== margins[1] || !margins[0]?.startsWith('0 '))) return null

  const size = sizing ? SIZES[Number(sizing[2]) - 1]! / SIZES[Number(sizing[1]) - 1]! : 1
  const inEm = (length: number) => round(length / size)
  const [low, high] = [grounds[0]!, grounds.at(-1)!]
  const bottom = rule ? grounds[1]! : low
  const top = high + (high - low) / 2 + ASCENT * size
  const font = fontOf(below) === fontOf(above) ? fontOf(below) : ''
  const rows = document.createElement('span')
  rows.className = `vn-math-rows ${sizing?.[0] ?? ''} ${font}`.trim()
  rows.style.lineHeight = inEm(high - low + HALF)
  rows.style.height = inEm(top - bottom)
  rows.style.verticalAlign = inEm(low - HALF)
  rows.style.marginBlock = `${inEm(height - top - HAIR)} ${inEm(depth + bottom - HAIR)}`
  if (rule) rows.style.borderBottomWidth = inEm(em(rule.style.borderBottomWidth))
  const { paddingInline } = table.parentElement!.style
  if (paddingInline) rows.style.marginInline = inEm(em(paddingInline))
  else rows.style.marginInlineEnd = inEm(em(lines[0]!.style.marginRight || '0em'))
  rows.append(...lettersOf(above, font), '\n', ...lettersOf(below, font))
  return rows
}

const isPlain = (row: HTMLElement) =>
  [row, ...row.querySelectorAll('*')].every(({ className }) => LETTERS.test(className.replace(SIZING, '').trim()))

const fontOf = ({ className }: Element) => /\bmath[a-z]+/.exec(className)?.[0] ?? ''

/** Without an element that the rows need none for. */
function lettersOf(row: HTMLElement, font: string): Node[] {
  row.className = row.className.replace(SIZING, '').trim()
  if (row.hasAttribute('style') || fontOf(row) !== font) return [row]
  const only = row.childNodes.length === 1 ? row.firstElementChild : null
  return only instanceof HTMLElement ? lettersOf(only, font) : [...row.childNodes]
}
