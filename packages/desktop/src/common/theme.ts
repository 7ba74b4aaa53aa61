import backgrounds from './data/theme-backgrounds.json'

/** Dark themes by the style that the source editor takes from them; every other theme is light. */
export const railscastsThemes: readonly string[] = backgrounds.darkThemes.railscastsThemes
export const oneDarkThemes: readonly string[] = backgrounds.darkThemes.oneDarkThemes

const colours = new Map(Object.entries(backgrounds.colours))

export const isDarkThemeId = (theme: unknown): boolean =>
  typeof theme === 'string' && (railscastsThemes.includes(theme) || oneDarkThemes.includes(theme))

/** The colour of a window until its page has drawn. */
export const getThemeBackgroundColor = (theme: unknown): string =>
  (typeof theme === 'string' ? colours.get(theme) : undefined) ??
  (isDarkThemeId(theme) ? backgrounds.darkFallback : backgrounds.lightFallback)
