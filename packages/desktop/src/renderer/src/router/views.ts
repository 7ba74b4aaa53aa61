/** The root views and the preference panes. Each is loaded when it is first shown. */
import { type FunctionalComponent, h } from 'vue'
import { RouterView } from 'vue-router'

/** The window is drawn while the engine still loads: it is by far the largest part, and so begins first. */
export const MainWindowRoot = () => {
  import('../components/editorWithTabs.vue')
  return import('../components/mainWindowRoot.vue')
}

const Empty: FunctionalComponent = () => null

export const PreferenceContainer: FunctionalComponent = () => h(RouterView)
export const General = Empty
export const EditorPane = Empty
export const Markdown = Empty
export const SpellingPane = Empty
export const ThemePane = Empty
export const ImagePane = Empty
export const KeybindingsPane = Empty
