/** Which styles an editor window wears: those named in its address until the preferences arrive, then theirs. */
import { watch } from 'vue'
import { DEFAULT_STYLE } from '../config'
import { usePreferencesStore } from '../store/preferences'
import { addCommonStyle, addCustomStyle, addStyles, addThemeStyle, setEditorWidth } from './inject'

const DOCUMENT_FONTS = [
  '1em "Source Sans 3"',
  '600 1em "Source Sans 3"',
  'italic 1em "Source Sans 3"',
  '1em "JetBrains Mono"',
]

/** A document that is laid out before its fonts are there changes its heights once more, and what is read moves. */
export async function loadDocumentFonts(): Promise<void> {
  const fonts = DOCUMENT_FONTS.map((font) => document.fonts.load(font))
  for (const { status } of await Promise.allSettled(fonts))
    if (status === 'rejected') console.error('A font of the application cannot be read.')
}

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
