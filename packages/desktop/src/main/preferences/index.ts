/** The user's preferences. */
import { readFileSync } from 'node:fs'
import { join } from 'node:path'
import { PREFERENCES_FILE_NAME, type Preferences, preferenceSchema } from '../../common/preferences'
import type { LineEnding } from '../../common/records'
import { staticFolder } from '../environment'
import { detectSystemLanguage } from '../i18n'
import { onMessage, push } from '../ipc'
import { log } from '../logger'
import { runtime } from '../runtime'
import { type Settings, SettingsFile } from './settingsFile'

/** Earlier versions had one more start-up action, which the schema refuses now. */
function migrate(stored: Settings): Settings {
  if (stored.startUpAction !== 'lastState') return stored
  log.info('Preferences migration: 0.0.0 -> 0.18.6')
  return { ...stored, startUpAction: 'openLastFolder' }
}

export class Preference extends SettingsFile<Preferences> {
  /** Throws when the shipped defaults cannot be read. */
  constructor(folder: string) {
    super(folder, PREFERENCES_FILE_NAME, preferenceSchema, migrate)
    // Keys come and go with the versions of the application; the values of the others stay.
    const defaults = this.readDefaults()
    const stored: Partial<Preferences> = this.getAll()
    const kept = Object.entries(stored).filter(([key]) => Object.hasOwn(defaults, key))
    if (kept.length < Object.keys(stored).length || kept.length < Object.keys(defaults).length)
      this.replace({ ...defaults, ...Object.fromEntries(kept) })
    this.listen()
  }

  /** For new documents, and for those whose own line ending cannot be told. */
  getPreferredEol(): LineEnding {
    const endOfLine = this.getItem('endOfLine')
    if (endOfLine === 'lf') return 'lf'
    return endOfLine === 'crlf' || process.platform === 'win32' ? 'crlf' : 'lf'
  }

  private readDefaults(): Settings {
    try {
      const defaults: Settings = JSON.parse(readFileSync(join(staticFolder, 'preference.json'), 'utf8'))
      if (runtime.theme.shouldUseDarkColors) defaults.theme = defaults.darkModeTheme
      const language = this.existed ? null : detectSystemLanguage()
      return language ? { ...defaults, language } : defaults
    } catch (error) {
      throw new Error('Can not load static preference.json file', { cause: error })
    }
  }

  private listen(): void {
    onMessage('ov::ask-for-user-preference', (win) => this.sendTo(win))
    onMessage('ov::set-user-preference', (win, settings) => {
      try {
        this.setItems(settings)
      } catch (error) {
        // The page shows its choice already.
        const stored = Object.entries(this.getAll()).filter(([key]) => Object.hasOwn(settings, key))
        push(win, 'ov::user-preference', Object.fromEntries(stored))
        throw error
      }
    })
  }
}
