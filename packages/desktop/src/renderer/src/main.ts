import { createPinia } from 'pinia'
import { createApp } from 'vue'
import { getThemeBackgroundColor } from '../../common/theme'
import { DEFAULT_STYLE } from './config'
import { i18n } from './i18n'
import { bootstrapRenderer } from './services/startup'
import './styles/index.css'
import { loadDocumentFonts } from './themes/documentFonts'
import { addThemeStyle } from './themes/inject'

window.orvella = {}
bootstrapRenderer()
const theme = window.orvella.initialState?.theme ?? DEFAULT_STYLE.theme
// Most sheets are read from a file of their own, which can take longer than the first frame.
const { style } = document.documentElement
style.background = getThemeBackgroundColor(theme)
const themed = addThemeStyle(theme).finally(() => style.removeProperty('background'))

/** Every window loads the same page. An editor window shows its document with the first frame, and in its own fonts. */
async function loadView() {
  if (window.orvella.env?.type !== 'editor') return import('./prefComponents/preferenceContainer.vue')
  const fonts = loadDocumentFonts()
  const view = await import('./components/mainWindowRoot.vue')
  await fonts
  return view
}

const view = loadView()
// No window begins in other colours.
themed.finally(async () => {
  const { default: View } = await view
  createApp(View).use(createPinia()).use(i18n).mount('#app')
})
