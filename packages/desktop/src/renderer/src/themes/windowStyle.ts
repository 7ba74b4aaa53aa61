/** Which styles an editor window wears: those named in its address until the preferences arrive, then theirs. */
import { watch } from 'vue'
import { DEFAULT_STYLE } from '../config'
import { usePreferencesStore } from '../store/preferences'
import { addCommonStyle, addCustomStyle, addStyles, addThemeStyle, setEditorWidth } from './inject'

/**
 * Styles go in before the watchers are set up. `??` steps in for null and undefined alone, so a
 * `hideScrollbar` of false is kept.
 */
export function followStylePreferences(): void {
  const { theme, codeFontFamily, codeFontSize, hideScrollbar } = globalThis.orvella.initialState ?? {}
  addStyles({
    theme: theme ?? DEFAULT_STYLE.theme,
    codeFontFamily: codeFontFamily ?? DEFAULT_STYLE.codeFontFamily,
    codeFontSize: codeFontSize ?? DEFAULT_STYLE.codeFontSize,
    hideScrollbar: hideScrollbar ?? DEFAULT_STYLE.hideScrollbar,
  })

  const preferences = usePreferencesStore()
  watch(() => preferences.theme, addThemeStyle)
  // The getter returns a new object on each run, so a change of one of the three calls
  // `addCommonStyle` with all three.
  watch(() => {
    const { codeFontFamily, codeFontSize, hideScrollbar } = preferences
    return { codeFontFamily, codeFontSize, hideScrollbar }
  }, addCommonStyle)
  // `addStyles` was given no width, so this watcher also runs at once.
  watch(() => preferences.editorLineWidth, setEditorWidth, { immediate: true })
  watch(
    () => preferences.customCss,
    (customCss) => addCustomStyle({ customCss }),
  )
}
