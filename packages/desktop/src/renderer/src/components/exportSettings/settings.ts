/** The options of an export: what can be chosen, and what the export is told of it. */
import type { ExportOptions, HeaderFooter } from '../../bus'
import settingsTable from '../../data/export-settings.json'
import { t } from '../../i18n'

export interface ExportSettings {
  htmlTitle: string
  pageSize: string
  pageSizeWidth: number
  pageSizeHeight: number
  isLandscape: boolean
  pageMarginTop: number
  pageMarginRight: number
  pageMarginBottom: number
  pageMarginLeft: number
  fontSettingsOverwrite: boolean
  fontFamily: string
  fontSize: number
  lineHeight: number
  autoNumberingHeadings: boolean
  showFrontMatter: boolean
  theme: string
  headerType: number
  headerTextLeft: string
  headerTextCenter: string
  headerTextRight: string
  footerType: number
  footerTextLeft: string
  footerTextCenter: string
  footerTextRight: string
  headerFooterCustomize: boolean
  headerFooterStyled: boolean
  headerFooterFontSize: number
  tocTitle: string
  tocIncludeTopHeading: boolean
}

/** What is stored may be of an older version, or edited by hand: a value of another kind counts as none. */
export function exportSettings(stored: Readonly<Record<string, unknown>>): ExportSettings {
  const values = settingsTable.settings.map(({ name, default: usual }) => {
    const value = stored[name]
    return [name, typeof value === typeof usual ? value : usual]
  })
  return Object.fromEntries(values)
}

export interface Choice<Value> {
  value: Value
  label: string
}
const labelled = <Value>(entries: ReadonlyArray<{ value: Value; labelKey: string }>): Choice<Value>[] =>
  entries.map(({ value, labelKey }) => ({ value, label: t(labelKey) }))

export const getPageSizeList = (): Choice<string>[] => labelled(settingsTable.pageSizes)
export const getHeaderFooterTypes = (): Choice<number>[] => labelled(settingsTable.headerFooterTypes)
export const getExportThemeList = (): Choice<string>[] => labelled(settingsTable.themes)

const isPageSize = (value: string): value is ExportOptions['pageSize'] =>
  settingsTable.pageSizes.some((size) => size.value === value)

type Texts = Pick<HeaderFooter, 'left' | 'center' | 'right'>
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
