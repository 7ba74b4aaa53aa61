import './router/scrollPlaces'
import { createPinia } from 'pinia'
import { createApp, watch } from 'vue'
import { createRouter, createWebHashHistory } from 'vue-router'
import Main from './App.vue'
import { DEFAULT_STYLE } from './config'
import { i18n, locale } from './i18n'
import { routes } from './router'
import { notification } from './services/notification'
import { bootstrapRenderer } from './services/startup'
import './styles/index.css'
import { addThemeStyle } from './themes/inject'

window.orvella = {}
bootstrapRenderer()
const themed = addThemeStyle(window.orvella.initialState?.theme ?? DEFAULT_STYLE.theme)

watch(locale, (language) => dispatchEvent(new CustomEvent('languageChanged', { detail: { language } })))

const router = createRouter({
  history: createWebHashHistory(),
  routes: routes(window.orvella.env?.type ?? null),
})

const app = createApp(Main).use(router).use(createPinia()).use(i18n).provide(notification.name, notification)
// No window begins in other colours.
themed.finally(() => app.mount('#app'))
