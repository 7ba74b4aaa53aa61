/**
 * The page's copy of the preferences and the user data, which belong to the main process, and the view
 * modes of this window, which are stored nowhere.
 */
import { defineStore } from 'pinia'
import { DEFAULT_PREFERENCES, type Preferences } from '../../../common/preferences'
import type { LineEnding, ViewMode } from '../../../common/records'
import { bus } from '../bus'
import { setLanguage } from '../i18n'
import { desktop, ipc } from '../services/bridge'
import { useReviewStore } from './review'

export interface UserData {
  imageFolderPath: string
  currentUploader: 'picgo' | 'cliScript'
  cliScript: string
}
export type PreferencesState = Preferences & Record<ViewMode, boolean> & UserData

/** What holds until the main process has answered. */
function startValues(): PreferencesState {
  return {
    ...structuredClone(DEFAULT_PREFERENCES),

    typewriter: false,
    focus: false,
    sourceCode: false,

    imageFolderPath: '',
    currentUploader: 'picgo',
    cliScript: '',
  }
}

/** "default" is what the system uses. */
export function resolveLineEnding(endOfLine: Preferences['endOfLine']): LineEnding {
  if (endOfLine !== 'default') return endOfLine
  return desktop.process.platform === 'win32' ? 'crlf' : 'lf'
}

const switchLanguage = (language: string): void => {
  setLanguage(language).catch((error: unknown) => console.error(`Cannot load the language "${language}":`, error))
}

export const usePreferencesStore = defineStore('preferences', {
  state: startValues,

  actions: {
    /** Takes the keys that the store knows. Null is a value, undefined is none. */
    SET_USER_PREFERENCE(settings: Record<string, unknown>) {
      const { language } = this
      for (const [key, value] of Object.entries(settings))
        if (value !== undefined && Object.hasOwn(this.$state, key)) Object.assign(this.$state, { [key]: value })
      const wanted = settings.language
      if (typeof wanted === 'string' && wanted !== '' && wanted !== language) switchLanguage(wanted)
    },

    TOGGLE_VIEW_MODE(mode: ViewMode) {
      if (mode === 'sourceCode' && !this.sourceCode && useReviewStore().suggesting !== null)
        bus.emit('suggest-blocked', 'source-mode')
      else this[mode] = !this[mode]
    },

    /** Call it once: each call adds a listener. */
    ASK_FOR_USER_PREFERENCE() {
      ipc.send('ov::ask-for-user-preference')
      ipc.send('ov::ask-for-user-data')
      ipc.on('ov::user-preference', (_event, settings) => this.SET_USER_PREFERENCE(settings))
    },

    SET_SINGLE_PREFERENCE<Key extends keyof Preferences>({ type, value }: { type: Key; value: Preferences[Key] }) {
      Object.assign(this.$state, { [type]: value })
      if (type === 'language' && typeof value === 'string') switchLanguage(value)
      ipc.send('ov::set-user-preference', { [type]: value })
    },

    /** The page's copy changes when the main process has stored the value. */
    SET_USER_DATA<Key extends keyof UserData>({ type, value }: { type: Key; value: UserData[Key] }) {
      ipc.send('ov::set-user-data', { [type]: value })
    },

    SET_IMAGE_FOLDER_PATH(path?: string) {
      ipc.send('ov::ask-for-modify-image-folder-path', path)
    },
    SET_EXPORT_REFERENCE_DOCX(path?: string) {
      ipc.send('ov::ask-for-export-reference-docx', path)
    },
    CREATE_EXPORT_REFERENCE_DOCX() {
      ipc.send('ov::create-export-reference-docx')
    },
    SET_PANDOC_PATH(path?: string) {
      ipc.send('ov::ask-for-pandoc-path', path)
    },
    SELECT_DEFAULT_DIRECTORY_TO_OPEN() {
      ipc.send('ov::select-default-directory-to-open')
    },
  },
})
