/** What the first window looks like until its page has drawn. It opens before the settings have been checked. */
import { join } from 'node:path'
import type { StartOptions } from 'runtime'
import { PREFERENCES_FILE_NAME, type Preferences } from '../../common/preferences'
import { getThemeBackgroundColor, isDarkThemeId } from '../../common/theme'
import { staticFolder } from '../environment'
import { readSmallFile } from '../filesystem/smallFiles'
import { readWindowState } from '../windows/windowState'

type ThemePreferences = Pick<Preferences, 'followSystemTheme' | 'theme' | 'lightModeTheme' | 'darkModeTheme'>

function readJson(path: string): object {
  try {
    return JSON.parse(readSmallFile(path))
  } catch {
    // Whoever needs more of the file than a colour will tell.
    return {}
  }
}

/** Nobody knows the system's mode yet: the browser picks one of two colours by it. */
function firstColour({ followSystemTheme, theme, lightModeTheme, darkModeTheme }: Partial<ThemePreferences>): string {
  return followSystemTheme
    ? `light-dark(${getThemeBackgroundColor(lightModeTheme)}, ${getThemeBackgroundColor(darkModeTheme)})`
    : getThemeBackgroundColor(theme)
}

export function firstWindow(userDataPath: string): StartOptions['firstWindow'] {
  const { x, y, width, height } = readWindowState(userDataPath)
  const defaults = readJson(join(staticFolder, 'preference.json'))
  const stored = readJson(join(userDataPath, `${PREFERENCES_FILE_NAME}.json`))
  const preferences: Partial<ThemePreferences> = { ...defaults, ...stored }
  const isDark = !preferences.followSystemTheme && isDarkThemeId(preferences.theme)
  return { x, y, width, height, backgroundColor: firstColour(preferences), isDark }
}
