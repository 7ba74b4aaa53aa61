/**
 * The window itself draws the pictures of a document, and nothing ends it at that. A drawing of a few lines can ask for
 * billions of shapes: ten that are used ten times each, and so on.
 */

/** Plans and maps stay far below. */
const MOST_SHAPES = 300_000

const DRAWING = /^\s*data:image\/svg/i
const REFERENCE = /url\(\s*["']?#([^"')]+)/g

/** Whether the page would not come to the end of a drawing. */
export function isEndlessDrawing(source: string): boolean {
  return countShapesOf(source) > MOST_SHAPES
}

/** The same for an address that holds one. */
export function holdsEndlessDrawing(address: string): boolean {
  return DRAWING.test(address) && isEndlessDrawing(textOf(address))
}

/** The same for drawings that stand in a page themselves. */
export function isEndlessMarkup(html: string): boolean {
  if (!/url\(/i.test(html)) return false
  return countShapes(new DOMParser().parseFromString(html, 'text/html')) > MOST_SHAPES
}

function countShapesOf(source: string): number {
  // Without references each stands there by itself.
  if (!/#|data:/.test(source)) return 1
  return countShapes(new DOMParser().parseFromString(source, 'image/svg+xml'))
}

/** Those that are drawn, which can be many times those that are written. */
function countShapes(page: Document): number {
  const styled = findStyled(page)
  const counted = new Map<Element, number>()
  const count = (element: Element): number => {
    const known = counted.get(element)
    if (known !== undefined) return known
    // What refers to itself is not drawn.
    counted.set(element, 0)
    let sum = 1
    const add = (part: Element | null) => {
      if (part) sum += count(part)
    }
    const styles = styled.get(element) ?? []
    if (element instanceof SVGElement || element instanceof HTMLElement) styles.push(element.style.cssText)
    if (element.localName === 'filter') sum += weighFilter(element)
    for (const { localName, value } of element.attributes) {
      if (DRAWING.test(value)) sum += countShapesOf(textOf(value))
      else if (localName !== 'href') styles.push(value)
      else if (value.startsWith('#') && element.localName !== 'a') add(page.getElementById(value.slice(1)))
    }
    for (const [, id = ''] of styles.join(' ').matchAll(REFERENCE)) add(page.getElementById(id))
    for (const child of element.children) add(child)
    counted.set(element, sum)
    return sum
  }
  try {
    return count(page.documentElement)
  } catch {
    // Too deep to be followed.
    return Number.POSITIVE_INFINITY
  }
}

/**
 * In shapes that take as long. Each step of a filter draws as much more around the shape as it reaches, and one that
 * thickens looks at all of that for every point.
 */
function weighFilter({ children }: Element): number {
  let reach = 0
  for (const step of children) {
    reach += Number.parseFloat(step.getAttribute('stdDeviation') ?? '') || 0
    reach += 5 * (Number.parseFloat(step.getAttribute('radius') ?? '') || 0)
  }
  return reach ** 2 / 10
}

function textOf(address: string): string {
  const comma = address.indexOf(',')
  try {
    const data = decodeURIComponent(address.slice(comma + 1))
    return /;base64\s*$/i.test(address.slice(0, comma)) ? atob(data) : data
  } catch {
    return ''
  }
}

/** What the style sheets of a drawing say of its elements, as far as others are drawn for that. */
function findStyled(drawing: Document): Map<Element, string[]> {
  const styled = new Map<Element, string[]>()
  for (const { textContent } of drawing.querySelectorAll('style')) {
    const sheet = new CSSStyleSheet()
    sheet.replaceSync(textContent)
    for (const rule of sheet.cssRules) {
      if (!(rule instanceof CSSStyleRule) || !rule.cssText.includes('url(')) continue
      for (const element of drawing.querySelectorAll(rule.selectorText))
        styled.set(element, [...(styled.get(element) ?? []), rule.style.cssText])
    }
  }
  return styled
}
