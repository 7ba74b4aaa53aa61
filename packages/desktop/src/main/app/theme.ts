/** Keeps the chosen theme, and what menus and dialogs look like, in step with the system's light or dark mode. */
import type { Preferences } from '../../common/preferences'
import { isDarkThemeId } from '../../common/theme'
import { onInternalChannel } from '../internalChannels'
import { log } from '../logger'
import type { Preference } from '../preferences'
import { runtime } from '../runtime'

type ThemePreferences = Pick<Preferences, 'followSystemTheme' | 'theme' | 'lightModeTheme' | 'darkModeTheme'>

const getNativeThemeSource = ({
  followSystemTheme,
  theme,
}: Pick<ThemePreferences, 'followSystemTheme' | 'theme'>): 'system' | 'dark' | 'light' => {
  if (followSystemTheme) return 'system'
  return isDarkThemeId(theme) ? 'dark' : 'light'
}

const systemMode = (): string => (runtime.theme.shouldUseDarkColors ? 'dark' : 'light')

const themeOfSystem = ({ darkModeTheme, lightModeTheme }: ThemePreferences): string =>
  runtime.theme.shouldUseDarkColors ? darkModeTheme : lightModeTheme

/** Before the first window, so that it appears in the right colours. */
export function applyThemeAtStartup(preferences: Preference): void {
  const stored = preferences.getAll()
  runtime.theme.source = getNativeThemeSource(stored)
  if (!stored.followSystemTheme || isDarkThemeId(stored.theme) === runtime.theme.shouldUseDarkColors) return
  const theme = themeOfSystem(stored)
  log.info(`Following system theme at startup: ${theme} (system ${systemMode()})`)
  preferences.setItem('theme', theme)
}

export function followTheme(preferences: Preference): void {
  onInternalChannel('broadcast-preferences-changed', (changes) => {
    const stored = preferences.getAll()
    runtime.theme.source = getNativeThemeSource(stored)
    if (!stored.followSystemTheme) return
    const theme = themeOfSystem(stored)
    if (changes.followSystemTheme) {
      log.info(`followSystemTheme enabled, switching to: ${theme} (system ${systemMode()})`)
      preferences.setItem('theme', theme)
    } else if (changes.lightModeTheme || changes.darkModeTheme) {
      log.info(`Theme preference changed, applying: ${theme}`)
      preferences.setItem('theme', theme)
    }
  })
  runtime.theme.on('updated', () => {
    const stored = preferences.getAll()
    if (!stored.followSystemTheme) return
    const theme = themeOfSystem(stored)
    if (theme === stored.theme) return
    log.info(`System theme changed, switching to: ${theme} (system ${systemMode()})`)
    preferences.setItem('theme', theme)
  })
}
