import themes from './data/themes.json' with { type: 'json' }

/** One row for each theme, in the order of the menus. */
export const THEMES = themes

/** In which the source editor shows it: "default" is a light one. */
export const sourceStyleOf = (theme: unknown): string => themes.find(({ id }) => id === theme)?.sourceStyle ?? 'default'

export const isDarkThemeId = (theme: unknown): boolean => sourceStyleOf(theme) !== 'default'

/** The colour of a window until its page has drawn. */
export const getThemeBackgroundColor = (theme: unknown): string =>
  themes.find(({ id }) => id === theme)?.background ?? '#ffffff'
