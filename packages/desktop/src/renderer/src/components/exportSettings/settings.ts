/** The options of an export: what can be chosen, and what the export is told of it. */
import { pickBy } from 'es-toolkit'
import type { ExportOptions, HeaderFooter } from '../../bus'
import { t } from '../../i18n'

/** What is chosen until somebody has chosen. Lengths are millimetres, font sizes pixels. */
const USUAL = {
  htmlTitle: '',
  pageSize: 'Letter',
  pageSizeWidth: 216,
  pageSizeHeight: 279,
  isLandscape: false,
  pageMarginTop: 20,
  pageMarginRight: 15,
  pageMarginBottom: 20,
  pageMarginLeft: 15,
  fontSettingsOverwrite: false,
  fontFamily: 'Default',
  fontSize: 14,
  lineHeight: 1.5,
  autoNumberingHeadings: false,
  showFrontMatter: false,
  theme: 'default',
  headerType: 0,
  headerTextLeft: '',
  headerTextCenter: '',
  headerTextRight: '',
  footerType: 0,
  footerTextLeft: '',
  footerTextCenter: '',
  footerTextRight: '',
  headerFooterCustomize: false,
  headerFooterStyled: true,
  headerFooterFontSize: 12,
  tocTitle: '',
  tocIncludeTopHeading: true,
}
/**
 * The literals widen, so `pageSize` is any string here and `headerType` any number. Narrowing them
 * is left to `toExportOptions`.
 */
export type ExportSettings = typeof USUAL

/** What is stored may be of an older version, or edited by hand: a value of another kind counts as none. */
export function exportSettings(stored: Readonly<Record<string, unknown>>): ExportSettings {
  // Only the kind is compared: a stored `fontSize` of "14" is dropped, while 14 stays, and so does
  // a page size that no list has. A name that USUAL lacks compares with "undefined", which no
  // value parsed from JSON has.
  const known = pickBy(stored, (value, name) => typeof value === typeof USUAL[name as keyof ExportSettings])
  // The stored values come last so that they win, and USUAL fills the gaps. Since this is a new
  // object, changing the result leaves USUAL alone.
  return { ...USUAL, ...known }
}

export interface Choice<Value> {
  value: Value
  label: string
}
const PAGE_SIZES = ['A3', 'A4', 'A5', 'Legal', 'Letter', 'Tabloid', 'custom'] as const
/**
 * `some` instead of `includes`, which would not accept an arbitrary string on a list of literals.
 */
const isPageSize = (value: string): value is ExportOptions['pageSize'] => PAGE_SIZES.some((size) => size === value)

/**
 * A function, so that the labels are looked up at each call. The value keeps its case, and only
 * the key is lowered: "A4" asks for "a4".
 */
export const getPageSizeList = (): Choice<string>[] =>
  PAGE_SIZES.map((value) => ({ value, label: t(`exportSettings.options.pageSizes.${value.toLowerCase()}`) }))
/**
 * The place in the list is the value: 0, 1 and 2. Reordering would change what stored settings
 * mean and what `headerOrFooter` lets through.
 */
export const getHeaderFooterTypes = (): Choice<number>[] =>
  ['none', 'singleCell', 'threeCells'].map((name, value) => ({
    value,
    label: t(`exportSettings.options.headerFooterTypes.${name}`),
  }))
export const getExportThemeList = (): Choice<string>[] =>
  ['academic', 'default', 'liber'].map((value) => ({ value, label: t(`exportSettings.options.themes.${value}`) }))

type Texts = Pick<HeaderFooter, 'left' | 'center' | 'right'>
/**
 * Type 0, or a stray number such as 7, gives undefined, whatever the texts hold.
 */
const headerOrFooter = (type: number, texts: Texts): HeaderFooter | undefined =>
  type === 1 || type === 2 ? { type, ...texts } : undefined

/** What does not apply is absent. */
export function toExportOptions(type: ExportOptions['type'], isPrintable: boolean, all: ExportSettings): ExportOptions {
  const { pageSizeWidth, pageSizeHeight, isLandscape, fontSize, lineHeight } = all
  const { pageMarginTop, pageMarginRight, pageMarginBottom, pageMarginLeft } = all
  const { autoNumberingHeadings, showFrontMatter, tocTitle, tocIncludeTopHeading } = all
  const { htmlTitle, headerFooterStyled, headerFooterFontSize } = all
  const header = headerOrFooter(all.headerType, {
    left: all.headerTextLeft,
    center: all.headerTextCenter,
    right: all.headerTextRight,
  })
  const footer = headerOrFooter(all.footerType, {
    left: all.footerTextLeft,
    center: all.footerTextCenter,
    right: all.footerTextRight,
  })
  // Spreading false or undefined adds no key, so an option that does not apply is missing rather
  // than undefined. With `fontSettingsOverwrite` on and the family "Default", size and line height
  // are passed and `fontFamily` is null.
  return {
    type,
    pageSize: isPageSize(all.pageSize) ? all.pageSize : 'Letter',
    ...{ pageSizeWidth, pageSizeHeight, isLandscape },
    ...{ pageMarginTop, pageMarginRight, pageMarginBottom, pageMarginLeft },
    ...{ autoNumberingHeadings, showFrontMatter, tocTitle, tocIncludeTopHeading },
    theme: all.theme === 'default' ? null : all.theme,
    ...(!isPrintable && { htmlTitle }),
    ...(all.fontSettingsOverwrite && {
      ...{ fontSize, lineHeight },
      fontFamily: all.fontFamily === 'Default' ? null : all.fontFamily,
    }),
    ...(header && { header }),
    ...(footer && { footer }),
    ...(all.headerFooterCustomize && { headerFooterStyled, headerFooterFontSize }),
  }
}
