/** The root views and the preference panes. Each is loaded when it is first shown. */
import { defineComponent, h } from 'vue'
import { RouterView } from 'vue-router'
import { loadDocumentFonts } from '../themes/documentFonts'

/** The window shows its document with the first frame, and in its own fonts. */
export const MainWindowRoot = async () => {
  const fonts = loadDocumentFonts()
  const view = await import('../components/mainWindowRoot.vue')
  await fonts
  return view
}

/** The router takes a plain function for one that loads a view. */
const Empty = defineComponent(() => () => null)

export const PreferenceContainer = defineComponent(() => () => h(RouterView))
export const General = () => import('../prefComponents/general.vue')
export const EditorPane = Empty
export const Markdown = Empty
export const SpellingPane = Empty
export const ThemePane = Empty
export const ImagePane = Empty
export const KeybindingsPane = Empty
