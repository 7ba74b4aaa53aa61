/** The user's preferences: stored, checked, and announced to whoever follows them. */
import { readFileSync } from 'node:fs'
import { join } from 'node:path'
import { PREFERENCES_FILE_NAME, type Preferences, preferenceSchema } from '../../common/preferences'
import type { LineEnding } from '../../common/records'
import { locatePandoc, pandoc, pandocWriteDefaultReferenceDocx, promptForPandoc } from '../conversion/pandoc'
import { type EnvPaths, getPath, staticFolder } from '../environment'
import { detectSystemLanguage, t } from '../i18n'
import { emitInternal, onInternalChannel } from '../internalChannels'
import { onMessage, push } from '../ipc'
import { log } from '../logger'
import { runtime } from '../runtime'
import { tellFailure } from '../tellFailure'
import { type Settings, SettingsFile } from './settingsFile'
import { tellDamaged } from './tellDamaged'

const wordDocument = () => ({ name: t('dialog.wordDocument'), extensions: ['docx'] })

/** Earlier versions had one more start-up action, which the schema refuses now. */
function migrate(stored: Settings): Settings {
  if (stored.startUpAction !== 'lastState') return stored
  log.info('Preferences migration: 0.0.0 -> 0.18.6')
  return { ...stored, startUpAction: 'openLastFolder' }
}

export class Preference {
  readonly preferencesPath: string
  readonly hasPreferencesFile: boolean
  private readonly store: SettingsFile
  private readonly staticPath = join(staticFolder, 'preference.json')

  /** Throws when the shipped defaults cannot be read. */
  constructor({ preferencesPath }: Pick<EnvPaths, 'preferencesPath'>) {
    this.preferencesPath = preferencesPath
    this.store = new SettingsFile(preferencesPath, PREFERENCES_FILE_NAME, preferenceSchema, migrate)
    this.hasPreferencesFile = this.store.existed
    this.init()
  }

  init(): void {
    const defaults = this.readDefaults()
    if (this.hasPreferencesFile) this.reconcile(defaults)
    else this.store.replace(defaults)
    this.listen()
  }

  getAll(): Preferences {
    // The schema and the reconciliation with the defaults vouch for every key.
    return this.store.getAll() as unknown as Preferences
  }

  getItem<Key extends keyof Preferences>(key: Key): Preferences[Key] {
    return this.store.get(key) as Preferences[Key]
  }

  /** An invalid value throws: nothing is stored, nothing announced. A valid one is always announced. */
  setItem(key: string, value: unknown): void {
    this.store.set({ [key]: value })
    emitInternal('broadcast-preferences-changed', { [key]: value })
  }

  /** Each key is stored and announced by itself, in order; the first invalid one ends it. */
  setItems(settings: Settings | null | undefined): void {
    if (!settings) {
      log.error('Cannot change settings without entires: object is undefined or null.')
      return
    }
    for (const [key, value] of Object.entries(settings)) this.setItem(key, value)
  }

  /** For new documents, and for those whose own line ending cannot be told. */
  getPreferredEol(): LineEnding {
    const endOfLine = this.getItem('endOfLine')
    if (endOfLine === 'lf') return 'lf'
    return endOfLine === 'crlf' || process.platform === 'win32' ? 'crlf' : 'lf'
  }

  private readDefaults(): Settings {
    try {
      const defaults: Settings = JSON.parse(readFileSync(this.staticPath, 'utf8') || '{}')
      if (runtime.theme.shouldUseDarkColors) defaults.theme = defaults.darkModeTheme ?? 'folivane-night'
      const language = this.hasPreferencesFile ? null : detectSystemLanguage()
      return language ? { ...defaults, language } : defaults
    } catch (error) {
      log.error(error)
      throw new Error('Can not load static preference.json file', { cause: error })
    }
  }

  /** Keys come and go with the versions of the application; the values of the others stay. */
  private reconcile(defaults: Settings): void {
    const stored = this.store.getAll()
    const known = Object.keys(defaults)
    const isSameSet = Object.keys(stored).length === known.length && known.every((key) => Object.hasOwn(stored, key))
    if (isSameSet) return
    const kept = Object.entries(stored).filter(([key]) => Object.hasOwn(defaults, key))
    this.store.replace({ ...defaults, ...Object.fromEntries(kept) })
  }

  private listen(): void {
    onInternalChannel('set-user-preference', (settings) => this.setItems(settings))
    onMessage('ov::ask-for-user-preference', (win) => {
      push(win, 'ov::user-preference', { ...this.getAll() })
      tellDamaged(win, this.store)
    })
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
    onMessage('ov::cmd-toggle-autosave', () => this.setItem('autoSave', !this.getItem('autoSave')))
    onMessage('ov::ask-for-pandoc-path', async (win, path) => {
      if (typeof path === 'string') this.setItem('pandocPath', path)
      else await locatePandoc(win)
    })
    onMessage('ov::ask-for-export-reference-docx', async (win, path) => {
      const chosen =
        typeof path === 'string' ? path : (await runtime.dialog.open(win, { filters: [wordDocument()] }))[0]
      if (chosen !== undefined && (chosen || typeof path === 'string')) this.setItem('exportReferenceDocx', chosen)
    })
    onMessage('ov::create-export-reference-docx', (win) => this.createReferenceDocx(win))
  }

  private async createReferenceDocx(win: Parameters<typeof promptForPandoc>[0]): Promise<void> {
    if (!pandoc.exists()) {
      await promptForPandoc(win, 'export')
      return
    }
    const defaultPath = join(getPath('documents'), 'reference.docx')
    const path = await runtime.dialog.save(win, { defaultPath, filters: [wordDocument()] })
    if (!path) return
    try {
      await pandocWriteDefaultReferenceDocx(path)
      this.setItem('exportReferenceDocx', path)
      await runtime.shell.openPath(path)
    } catch (error) {
      log.error('Failed to create reference docx:', error)
      tellFailure(win, t('dialog.exportWarning'), error)
    }
  }
}
