/** Which styles an editor window wears: those named in its address until the preferences arrive, then theirs. */
import { watch } from 'vue'
import { DEFAULT_STYLE } from '../config'
import { usePreferencesStore } from '../store/preferences'
import { addCommonStyle, addCustomStyle, addStyles, addThemeStyle, setEditorWidth } from './inject'

/** Read from disk while the engine still loads, so that a document is laid out once. */
const DOCUMENT_FONTS = ['1em "Source Sans 3"', '600 1em "Source Sans 3"', 'italic 1em "Source Sans 3"']

export function followStylePreferences(): void {
  for (const font of DOCUMENT_FONTS) document.fonts.load(font).catch(console.error)

  const { theme, codeFontFamily, codeFontSize, hideScrollbar } = globalThis.orvella.initialState ?? {}
  addStyles({
    theme: theme ?? DEFAULT_STYLE.theme,
    codeFontFamily: codeFontFamily ?? DEFAULT_STYLE.codeFontFamily,
    codeFontSize: codeFontSize ?? DEFAULT_STYLE.codeFontSize,
    hideScrollbar: hideScrollbar ?? DEFAULT_STYLE.hideScrollbar,
  })

  const preferences = usePreferencesStore()
  watch(() => preferences.theme, addThemeStyle)
  watch(() => {
    const { codeFontFamily, codeFontSize, hideScrollbar } = preferences
    return { codeFontFamily, codeFontSize, hideScrollbar }
  }, addCommonStyle)
  watch(() => preferences.editorLineWidth, setEditorWidth, { immediate: true })
  watch(
    () => preferences.customCss,
    (customCss) => addCustomStyle({ customCss }),
  )
}
