/** Runs in a page: every text in view that stands out too little from what it stands on. */
export function findFaintText(least: number): string[] {
  const context = new OffscreenCanvas(1, 1).getContext('2d', { willReadFrequently: true })
  if (!context) throw new Error('This page cannot draw.')
  type Colour = [red: number, green: number, blue: number, alpha: number]
  const known = new Map<string, Colour>()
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
  const over = ([r, g, b, alpha]: Colour, below: Colour): Colour => {
    const mix = (top: number, bottom: number) => top * alpha + bottom * (1 - alpha)
    return [mix(r, below[0]), mix(g, below[1]), mix(b, below[2]), 1]
  }
  const luminance = (colour: Colour): number => {
    const [r = 0, g = 0, b = 0] = colour.slice(0, 3).map((channel) => {
      const share = channel / 255
      return share <= 0.04045 ? share / 12.92 : ((share + 0.055) / 1.055) ** 2.4
    })
    return 0.2126 * r + 0.7152 * g + 0.0722 * b
  }
  const groundOf = (element: Element): Colour => {
    const below: Colour = element.parentElement ? groundOf(element.parentElement) : [255, 255, 255, 1]
    return over(read(getComputedStyle(element).backgroundColor), below)
  }
  const opacityOf = (element: Element | null): number =>
    element ? Number(getComputedStyle(element).opacity) * opacityOf(element.parentElement) : 1

  const faint = new Set<string>()
  const check = (element: Element, text: string, pseudo?: string) => {
    const style = getComputedStyle(element, pseudo)
    const opacity = opacityOf(element) * (pseudo ? Number(style.opacity) : 1)
    if (opacity === 0 || style.visibility === 'hidden' || Number.parseFloat(style.fontSize) < 1) return
    const parent = groundOf(element)
    const ground = pseudo ? over(read(style.backgroundColor), parent) : parent
    const [r, g, b, alpha] = read(style.webkitTextFillColor)
    const [dark, light] = [luminance(ground), luminance(over([r, g, b, alpha * opacity], ground))].sort((x, y) => x - y)
    const contrast = ((light ?? 0) + 0.05) / ((dark ?? 0) + 0.05)
    if (contrast < least) faint.add(`${contrast.toFixed(2)} ${element.className}${pseudo ?? ''}: ${text.slice(0, 40)}`)
  }

  const isInView = (range: Range | Element): boolean => {
    const { top, bottom, width, height } = range.getBoundingClientRect()
    return width > 1 && height > 1 && bottom > 0 && top < innerHeight
  }
  const texts = document.createTreeWalker(document.body, NodeFilter.SHOW_TEXT)
  while (texts.nextNode()) {
    const { currentNode: node } = texts
    const element = node.parentElement
    const range = document.createRange()
    range.selectNodeContents(node)
    if (!element || !node.textContent?.trim() || element.closest('.katex-mathml, script, style, :disabled')) continue
    if (isInView(range)) check(element, node.textContent)
  }
  for (const element of document.querySelectorAll('body *'))
    for (const pseudo of ['::before', '::after']) {
      const { content } = getComputedStyle(element, pseudo)
      if (/[\p{L}\p{N}]/u.test(content) && !/^(none|normal)$/.test(content) && isInView(element))
        check(element, content, pseudo)
    }
  return [...faint]
}
