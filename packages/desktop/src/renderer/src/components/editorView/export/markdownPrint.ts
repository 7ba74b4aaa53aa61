/** The page that is printed. It stands in the window, which shows it on paper only. */
import { fitToPaper } from '../../../../../common/paper'
import { ownPictures } from './ownPictures'

/** Milliseconds after which what has not come is left out. */
const LOADING_LIMIT = 20_000

export class MarkdownPrint {
  container: HTMLElement | null = null

  /** Resolves when everything on it is there. */
  async renderMarkdown(html: string, dir: string): Promise<void> {
    this.clearup()
    const container = document.createElement('article')
    container.className = 'print-container'
    if (dir === 'rtl' || dir === 'auto') container.dir = dir
    const page = new DOMParser().parseFromString(html, 'text/html')
    for (const element of page.querySelectorAll('title, meta')) element.remove()
    await ownPictures(page.body)
    await fit(page)
    container.append(...page.head.childNodes, ...page.body.childNodes)
    // Its styles are for paper, not for the window in which they stand.
    for (const style of container.querySelectorAll('style')) style.media = 'print'
    document.body.append(container)
    this.container = container
    await loaded(container, loadFonts(container))
  }

  clearup(): void {
    this.container?.remove()
    this.container = null
  }
}

/** In a frame that nobody sees, the page looks as on paper before the system asks for any. */
async function fit(page: Document): Promise<void> {
  const frame = document.createElement('iframe')
  frame.inert = true
  frame.style.cssText = 'position:fixed;visibility:hidden;width:210mm;height:297mm'
  document.body.append(frame)
  const paper = frame.contentDocument
  if (paper) {
    paper.documentElement.dir = page.documentElement.dir
    paper.head.append(...page.head.childNodes)
    paper.body.append(...page.body.childNodes)
    for (const { cssRules } of paper.styleSheets) showAsPrinted(cssRules)
    await loaded(paper.body, [paper.fonts.ready])
    fitToPaper(paper)
    page.head.append(...paper.head.childNodes)
    page.body.append(...paper.body.childNodes)
  }
  frame.remove()
}

function showAsPrinted(rules: CSSRuleList): void {
  for (const rule of rules) {
    const { media, cssRules } = rule as CSSMediaRule
    if (!media) continue
    media.mediaText = media.mediaText.replace(/\bprint\b/g, 'all')
    showAsPrinted(cssRules)
  }
}

/** What cannot be had does not hold up the others. */
async function loaded(container: HTMLElement, fonts: ReadonlyArray<Promise<unknown>>): Promise<void> {
  const limit = new Promise((done) => setTimeout(done, LOADING_LIMIT))
  const pictures = Array.from(container.querySelectorAll('img'), (image) => {
    image.loading = 'eager'
    return image.decode()
  })
  await Promise.race([Promise.allSettled([...pictures, ...fonts]), limit])
}

/** The browser fetches fonts for what the window shows, and paper waits for none: its words would be blank. */
function loadFonts(container: HTMLElement): Array<Promise<unknown>> {
  const rules = Array.from(container.querySelectorAll('style'), ({ sheet }) => [...(sheet?.cssRules ?? [])]).flat()
  const faces = rules.filter((rule) => rule instanceof CSSFontFaceRule)
  const families = new Set(faces.map(({ style }) => nameOf(style.getPropertyValue('font-family'))))
  const style = document.createElement('style')
  style.textContent = faces.map(({ cssText }) => cssText).join('\n')
  container.append(style)
  return [...document.fonts].filter(({ family }) => families.has(nameOf(family))).map((face) => face.load())
}

/** Some lists have it in quotes. */
const nameOf = (family: string): string => family.replace(/["']/g, '')
