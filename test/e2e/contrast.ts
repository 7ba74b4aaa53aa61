/**
 * Runs in a page: every text in view that stands out too little from what it stands on. Large text may stand out less,
 * and text in a colour that one of these variables gives is as faint as the theme wants it.
 */
export function findFaintText(least: number, given: readonly string[] = []): string[] {
  const context = new OffscreenCanvas(1, 1).getContext('2d', { willReadFrequently: true })
  if (!context) throw new Error('This page cannot draw.')
  type Colour = [red: number, green: number, blue: number, alpha: number]
  const known = new Map<string, Colour>()
  // Painting one pixel lets the browser convert whatever notation `css` has. Without `clearRect`,
  // a translucent colour would mix with the one read before it.
  const read = (css: string): Colour => {
    const colour = known.get(css)
    if (colour) return colour
    context.clearRect(0, 0, 1, 1)
    context.fillStyle = css
    context.fillRect(0, 0, 1, 1)
    const [red = 0, green = 0, blue = 0, alpha = 0] = context.getImageData(0, 0, 1, 1).data
    const found: Colour = [red, green, blue, alpha / 255]
    known.set(css, found)
    return found
  }
  // `below` has to be opaque, as the result is: black with alpha 0.5 over white gives 127.5 in
  // each channel.
  const over = ([r, g, b, alpha]: Colour, below: Colour): Colour => {
    const mix = (top: number, bottom: number) => top * alpha + bottom * (1 - alpha)
    return [mix(r, below[0]), mix(g, below[1]), mix(b, below[2]), 1]
  }
  // Relative luminance as WCAG defines it, from 0 for black to 1 for white.
  const luminance = (colour: Colour): number => {
    const [r = 0, g = 0, b = 0] = colour.slice(0, 3).map((channel) => {
      const share = channel / 255
      return share <= 0.04045 ? share / 12.92 : ((share + 0.055) / 1.055) ** 2.4
    })
    return 0.2126 * r + 0.7152 * g + 0.0722 * b
  }
  /** What an element paints behind its text, and how much of it shows. */
  interface Ground {
    colour: Colour
    opacity: number
  }
  const grounds = new Map<Element, Ground>()
  // Works from the root down: white under the page, then each ancestor's `backgroundColor` over
  // it, while opacities multiply. Two nested elements at 0.5 give 0.25.
  const groundOf = (element: Element | null): Ground => {
    if (!element) return { colour: [255, 255, 255, 1], opacity: 1 }
    const seen = grounds.get(element)
    if (seen) return seen
    const below = groundOf(element.parentElement)
    const { backgroundColor, opacity } = getComputedStyle(element)
    const found = { colour: over(read(backgroundColor), below.colour), opacity: below.opacity * Number(opacity) }
    grounds.set(element, found)
    return found
  }

  const probe = document.body.appendChild(document.createElement('i'))
  const isGiven = new Set(
    given.map((name) => {
      // The computed value has the same notation as the text colours compared in `check`. The
      // variable must exist in the page: otherwise the probe inherits the body's colour, and text
      // in that colour is skipped.
      probe.style.color = `var(--${name})`
      return getComputedStyle(probe).color
    }),
  )
  probe.remove()

  const faint = new Set<string>()
  const check = (element: Element, text: string, pseudo?: string) => {
    const style = getComputedStyle(element, pseudo)
    const parent = groundOf(element)
    // `groundOf` already includes the element's own opacity, but not that of its pseudo-element.
    const opacity = parent.opacity * (pseudo ? Number(style.opacity) : 1)
    if (opacity === 0 || style.visibility === 'hidden' || Number.parseFloat(style.fontSize) < 1) return
    if (isGiven.has(style.webkitTextFillColor)) return
    const size = Number.parseFloat(style.fontSize)
    const isLarge = size >= 24 || (size >= 18.6 && Number(style.fontWeight) >= 700)
    const ground = pseudo ? over(read(style.backgroundColor), parent.colour) : parent.colour
    const [r, g, b, alpha] = read(style.webkitTextFillColor)
    // Opacity is counted as transparency of the text: black at 0.5 on white has a luminance of
    // about 0.21, so the contrast is 1.05 / 0.26, about 4. That passes as large text, but not
    // where `least` is 4.5.
    const [dark, light] = [luminance(ground), luminance(over([r, g, b, alpha * opacity], ground))].sort((x, y) => x - y)
    const contrast = ((light ?? 0) + 0.05) / ((dark ?? 0) + 0.05)
    if (contrast < (isLarge ? 3 : least))
      faint.add(`${contrast.toFixed(2)} ${element.className}${pseudo ?? ''}: ${text.slice(0, 40)}`)
  }

  // Only the vertical position counts; text beyond the left or right edge is still checked.
  const isInView = (range: Range | Element): boolean => {
    const { top, bottom, width, height } = range.getBoundingClientRect()
    return width > 1 && height > 1 && bottom > 0 && top < innerHeight
  }
  const texts = document.createTreeWalker(document.body, NodeFilter.SHOW_TEXT)
  while (texts.nextNode()) {
    const { currentNode: node } = texts
    const element = node.parentElement
    const range = document.createRange()
    // Measures the text itself, since its element can reach into view when the text does not.
    range.selectNodeContents(node)
    if (!element || !node.textContent?.trim() || element.closest('.katex-mathml, script, style, :disabled')) continue
    if (isInView(range)) check(element, node.textContent)
  }
  // The tree walker does not see generated text. It has no box to ask for either, so its element's
  // box decides.
  for (const element of [...document.querySelectorAll('body *')].filter(isInView))
    for (const pseudo of ['::before', '::after']) {
      const { content } = getComputedStyle(element, pseudo)
      // Skips bare symbols. `none` and `normal` consist of letters, but mean that there is no
      // text; real strings come in quotes.
      if (/[\p{L}\p{N}]/u.test(content) && !/^(none|normal)$/.test(content)) check(element, content, pseudo)
    }
  return [...faint]
}
