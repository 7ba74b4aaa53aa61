/** The root views and the preference panes. Each is loaded when it is first shown. */
import { defineComponent, h } from 'vue'
import type { PaneName } from '../prefComponents/panes'
import { loadDocumentFonts } from '../themes/documentFonts'

/** The window shows its document with the first frame, and in its own fonts. */
export const MainWindowRoot = async () => {
  const fonts = loadDocumentFonts()
  const view = await import('../components/mainWindowRoot.vue')
  await fonts
  return view
}

export const PreferenceContainer = () => import('../prefComponents/preferenceContainer.vue')

const pane = (name: PaneName) => async () => {
  const { default: Pane } = await import('../prefComponents/pane.vue')
  return defineComponent(() => () => h(Pane, { name }))
}
export const General = pane('general')
export const EditorPane = pane('editor')
export const Markdown = pane('markdown')
export const SpellingPane = pane('spelling')
export const ThemePane = pane('theme')
export const ImagePane = pane('image')
export const KeybindingsPane = () => import('../prefComponents/keybindingsPane.vue')
