/** Keeps the chosen theme, and what menus and dialogs look like, in step with the system's light or dark mode. */
import { isDarkThemeId } from '../../common/theme'
import { log } from '../logger'
import type { Preference } from '../preferences'
import { runtime } from '../runtime'

function applyToDesktop(preferences: Preference): void {
  const mode = isDarkThemeId(preferences.getItem('theme')) ? 'dark' : 'light'
  runtime.theme.source = preferences.getItem('followSystemTheme') ? 'system' : mode
}

function chooseTheme(preferences: Preference): void {
  const { followSystemTheme, theme, lightModeTheme, darkModeTheme } = preferences.getAll()
  const wanted = runtime.theme.shouldUseDarkColors ? darkModeTheme : lightModeTheme
  if (!followSystemTheme || wanted === theme) return
  log.info(`The theme follows the system: ${wanted}`)
  preferences.setItem('theme', wanted)
}

/** Called before the first window opens, so that it appears in the right colours. */
export function followTheme(preferences: Preference): void {
  applyToDesktop(preferences)
  if (isDarkThemeId(preferences.getItem('theme')) !== runtime.theme.shouldUseDarkColors) chooseTheme(preferences)
  preferences.on('changed', (changes) => {
    applyToDesktop(preferences)
    if (changes.followSystemTheme || changes.lightModeTheme || changes.darkModeTheme) chooseTheme(preferences)
  })
  runtime.theme.on('updated', () => chooseTheme(preferences))
}
