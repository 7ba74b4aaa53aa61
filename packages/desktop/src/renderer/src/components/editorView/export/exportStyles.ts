/** The style of an exported page, as the export dialog has it. */
import type { ExportOptions } from '../../../bus'
import { fileUtils, path } from '../../../services/bridge'
import academic from './academic.css?raw'
import headingNumbers from './headingNumbers.css?raw'
import liber from './liber.css?raw'
import paperThemes from './paperThemes.css?raw'

const FALLBACK_FONT_FAMILIES =
  '"Open Sans","Segoe UI","Helvetica Neue",Helvetica,Arial,sans-serif,"Apple Color Emoji","Segoe UI Emoji"'
/** They repeat on each sheet, and are smaller than the text. */
const HEADER_AND_FOOTER = ['.page-header', '.page-footer-fake', '.page-footer'].map((part) => `${part} .hf-container`)

const THEMES = new Map([
  ['academic', academic],
  ['liber', liber],
])

const COMMENT_STRING_OR_BRACE = /\/\*.*?\*\/|"(?:\\.|[^"\\\n])*"|'(?:\\.|[^'\\\n])*'|[{}]/gs

/**
 * The end of a sheet closes what is still open. Here rules follow, which would become part of it. A brace that closes
 * nothing would end the block around the sheet.
 */
function closeSheet(css: string): string {
  let open = 0
  const balanced = `${css}\n/**/`.replace(COMMENT_STRING_OR_BRACE, (part) => {
    if (part === '}' && open === 0) return ''
    if (part === '{') open++
    else if (part === '}') open--
    return part
  })
  return balanced + '}'.repeat(open)
}

/** A theme whose file has gone, or cannot be read, leaves the usual look. */
async function readTheme(theme: string): Promise<string> {
  const own = THEMES.get(theme)
  if (own) return paperThemes + own
  const userDataPath = globalThis.orvella?.userDataPath
  if (!userDataPath || theme === 'default') return ''
  const file = path.join(userDataPath, 'themes/export', theme)
  try {
    return (await fileUtils.isFile(file)) ? closeSheet(await fileUtils.readFile(file, 'utf8')) : ''
  } catch {
    return ''
  }
}

/** Millimetres. */
const ROOM_FOR_NUMBER = 10

/**
 * The sheet has its own margins, and nobody can scroll on it: what is taller or wider would be cut,
 * and what is folded would stay so.
 */
const PAPER = `body{margin:0;}
h1,h2,h3,h4,h5,h6{break-after:avoid;break-inside:avoid;}
.markdown-body{max-width:none;padding:0;}
.markdown-body :is(img,svg){max-height:85vh;object-fit:contain;}
.markdown-body tr{break-inside:avoid;}
.markdown-body details::details-content{content-visibility:visible;}
.markdown-body :is(pre,pre code){overflow:visible;white-space:pre-wrap;overflow-wrap:anywhere;}
.markdown-body .katex-display>.katex{white-space:normal;}
.markdown-body .katex-html:has(>.tag){padding-inline:3.5em;}
.markdown-body td{min-width:4em;}`

/** A number on each sheet but the first, where the margin has room for it: a letter of one page needs none. */
function sheetRules({ pageMarginTop, pageMarginRight, pageMarginBottom, pageMarginLeft }: ExportOptions): string {
  const margins = [pageMarginTop, pageMarginRight, pageMarginBottom, pageMarginLeft].map((margin) => `${margin}mm`)
  const rule = `@page{margin:${margins.join(' ')};}`
  if (pageMarginBottom < ROOM_FOR_NUMBER) return rule
  const number = 'content:counter(page);color:#555;font:9pt system-ui,sans-serif;'
  return `${rule}\n@page{@bottom-center{${number}}}\n@page :first{@bottom-center{content:none;}}`
}

export async function getCssForOptions(options: ExportOptions): Promise<string> {
  const { type, theme, fontFamily, fontSize, lineHeight, headerFooterFontSize } = options
  const family = fontFamily && `font-family:"${fontFamily.replace(/["\\]/g, '\\$&')}",${FALLBACK_FONT_FAMILIES};`
  const rules: string[] = []
  if (options.autoNumberingHeadings) rules.push(headingNumbers)
  if (!options.showFrontMatter) rules.push('pre.front-matter{display:none!important;}')
  if (theme) rules.push(await readTheme(theme))
  const font = [family, fontSize && `font-size:${fontSize}px;`, lineHeight && `line-height:${lineHeight};`]
  rules.push(`.markdown-body{${font.filter(Boolean).join('')}}`)
  if (headerFooterFontSize) rules.push(`${HEADER_AND_FOOTER.join()}{font-size: ${headerFooterFontSize}px;}`)

  const sheet =
    type === 'styledHtml'
      ? rules.join('\n')
      : `@media print{${sheetRules(options)}
${PAPER}
${rules.join('\n')}
}`
  return family ? `.hf-container{${family}}\n${sheet}` : sheet
}
