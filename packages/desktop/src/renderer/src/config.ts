/** Ids of style elements. */
export const THEME_STYLE_ID = 'rk-theme'
export const COMMON_STYLE_ID = 'rk-common-style'

/** The fonts that stand behind the ones that the user chose. */
export const DEFAULT_CODE_FONT_FAMILY =
  '"DejaVu Sans Mono", "Source Code Pro", "Droid Sans Mono", monospace, "Noto Color Emoji"'
export const DEFAULT_EDITOR_FONT_FAMILY =
  '"Open Sans", "Clear Sans", "Helvetica Neue", Helvetica, Arial, sans-serif, Segoe UI Emoji, Apple Color Emoji, "Noto Color Emoji"'

/** For a page whose address does not say. */
export const DEFAULT_STYLE = {
  codeFontFamily: DEFAULT_CODE_FONT_FAMILY,
  codeFontSize: 14,
  hideScrollbar: false,
  theme: 'light',
} as const
