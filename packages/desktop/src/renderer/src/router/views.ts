/** The root views and the preference panes. Each is loaded when it is first shown. */
import { defineComponent, h } from 'vue'
import { RouterView } from 'vue-router'
import { loadDocumentFonts } from '../themes/documentFonts'

/** The window is drawn while the engine and the fonts still load: they take the longest, and so begin first. */
export const MainWindowRoot = () => {
  loadDocumentFonts()
  import('../components/editorWithTabs.vue')
  return import('../components/mainWindowRoot.vue')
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
