import pageWidths from './data/page-widths.json'

/** Presets of the preference `editorLineWidth`; an empty value is the theme's own width. */
export const PAGE_WIDTHS: ReadonlyArray<{ id: string; value: string; labelKey: string }> = pageWidths

export const pageWidthPreset = (width: string | null | undefined): string =>
  PAGE_WIDTHS.find(({ value }) => value === (width ?? ''))?.id ?? 'custom'

export const pageWidthValue = (id: string): string => PAGE_WIDTHS.find((preset) => preset.id === id)?.value ?? ''
