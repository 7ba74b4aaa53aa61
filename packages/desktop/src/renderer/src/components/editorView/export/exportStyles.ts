/** The style of an exported page, as the export dialog has it. */
import type { ExportOptions } from '../../../bus'
import exportThemes from '../../../data/export-themes.json'
import { fileUtils, path } from '../../../services/bridge'
import headingNumbers from './headingNumbers.css?raw'

const FALLBACK_FONT_FAMILIES =
  '"Open Sans","Segoe UI","Helvetica Neue",Helvetica,Arial,sans-serif,"Apple Color Emoji","Segoe UI Emoji"'
/** They repeat on each sheet, and are smaller than the text. */
const HEADER_AND_FOOTER = ['.page-header', '.page-footer-fake', '.page-footer'].map((part) => `${part} .hf-container`)

type Rule = { selector: string; declarations: Readonly<Record<string, string | undefined>> }

const toCss = (rules: readonly Rule[]): string =>
  rules.map(({ selector, declarations }) => `${selector}{${toDeclarations(declarations)}}`).join('\n')

const toDeclarations = (declarations: Rule['declarations']): string =>
  Object.entries(declarations)
    .map(([name, value]) => `${name}:${value};`)
    .join('')

/** A theme whose file has gone, or cannot be read, leaves the usual look. */
async function readTheme(theme: string): Promise<string> {
  if (theme === 'academic' || theme === 'liber') return toCss(exportThemes[theme])
  const userDataPath = globalThis.orvella?.paths?.userDataPath
  if (!userDataPath || theme === 'default') return ''
  const file = path.join(userDataPath, 'themes/export', theme)
  try {
    return (await fileUtils.isFile(file)) ? await fileUtils.readFile(file, 'utf8') : ''
  } catch {
    return ''
  }
}

/** The sheet has its own margins, and a picture that is taller than it would be cut. */
const PAPER = `body{margin:0;}
h1,h2,h3,h4,h5,h6{break-after:avoid;break-inside:avoid;}
.markdown-body{max-width:none;padding:0;}
.markdown-body :is(img,svg){max-height:85vh;object-fit:contain;}
.markdown-body tr{break-inside:avoid;}`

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

  const { pageMarginTop, pageMarginRight, pageMarginBottom, pageMarginLeft } = options
  const margins = [pageMarginTop, pageMarginRight, pageMarginBottom, pageMarginLeft].map((margin) => `${margin}mm`)
  const sheet =
    type === 'styledHtml'
      ? rules.join('\n')
      : `@media print{@page{margin:${margins.join(' ')};}
${PAPER}
${rules.join('\n')}
}`
  return family ? `.hf-container{${family}}\n${sheet}` : sheet
}
