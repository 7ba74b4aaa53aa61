/** The buttons of a number field, which the controls name in English whatever the language is. */
import { localeContextKey } from 'element-plus'
import english from 'element-plus/es/locale/lang/en'
import { provide, ref } from 'vue'

const LOCALE = { ...english, el: { ...english.el, inputNumber: { decrease: '−', increase: '+' } } }

/** Call in the setup of what holds such fields. */
export const nameNumberButtons = (): void => provide(localeContextKey, ref(LOCALE))
