/** User data that is no preference: image folders and the image uploader. */
import { mkdirSync } from 'node:fs'
import { join } from 'node:path'
import { IMAGE_EXTENSIONS } from '../../common/filesystem'
import type { EnvPaths } from '../environment'
import { t } from '../i18n'
import { emitInternal } from '../internalChannels'
import { handleMessage, onMessage, push } from '../ipc'
import { log } from '../logger'
import { runtime } from '../runtime'
import { type Settings, SettingsFile, type SettingsSchema } from './settingsFile'
import { tellDamaged } from './tellDamaged'

const DATA_CENTER_NAME = 'dataCenter'

const schema: SettingsSchema = {
  imageFolderPath: { type: 'string' },
  screenshotFolderPath: { type: 'string' },
  webImages: { type: 'array' },
  cloudImages: { type: 'array' },
  currentUploader: { type: 'string' },
}

/** Pages store keys of their own beside these, `cliScript` among them. */
export interface UserData {
  imageFolderPath: string
  screenshotFolderPath: string
  webImages: unknown[]
  cloudImages: unknown[]
  currentUploader: string
}

export class DataCenter {
  readonly dataCenterPath: string
  readonly userDataPath: string
  readonly hasDataCenterFile: boolean
  private readonly store: SettingsFile

  constructor({ dataCenterPath, userDataPath }: Pick<EnvPaths, 'dataCenterPath' | 'userDataPath'>) {
    this.dataCenterPath = dataCenterPath
    this.userDataPath = userDataPath
    this.store = new SettingsFile(dataCenterPath, DATA_CENTER_NAME, schema)
    this.hasDataCenterFile = this.store.existed
    this.init()
  }

  init(): void {
    if (!this.hasDataCenterFile || this.store.damaged) {
      const defaults: UserData = {
        imageFolderPath: join(this.userDataPath, 'images'),
        screenshotFolderPath: join(this.userDataPath, 'screenshot'),
        webImages: [],
        cloudImages: [],
        currentUploader: 'picgo',
      }
      this.store.replace({ ...defaults, ...this.store.getAll() })
      try {
        mkdirSync(defaults.screenshotFolderPath, { recursive: true })
      } catch (error) {
        log.error('There is no folder for screenshots:', error)
      }
    } else if (['none', 'github'].includes(String(this.store.get('currentUploader')))) {
      // Uploaders of earlier versions.
      this.store.set({ currentUploader: 'picgo' })
    }
    this.listen()
  }

  async getAll(): Promise<Settings> {
    return this.store.getAll()
  }

  async getItem<Key extends keyof UserData>(key: Key): Promise<UserData[Key]> {
    return this.store.get(key) as UserData[Key]
  }

  async setItem(key: string, value: unknown): Promise<void> {
    if (key === 'screenshotFolderPath') mkdirSync(String(value), { recursive: true })
    this.store.set({ [key]: value })
    emitInternal('broadcast-user-data-changed', { [key]: value })
  }

  async setItems(settings: Settings | null | undefined): Promise<void> {
    if (!settings) {
      log.error('Cannot change settings without entires: object is undefined or null.')
      return
    }
    await Promise.all(Object.entries(settings).map(([key, value]) => this.setItem(key, value)))
  }

  private listen(): void {
    onMessage('ov::ask-for-user-data', async (win) => {
      push(win, 'ov::user-preference', await this.getAll())
      tellDamaged(win, this.store)
    })
    onMessage('ov::set-user-data', (_win, settings) => this.setItems(settings))
    onMessage('ov::ask-for-modify-image-folder-path', async (win, path) => {
      const chosen = path || (await runtime.dialog.open(win, { directories: true }))[0]
      if (chosen) await this.setItem('imageFolderPath', chosen)
    })
    handleMessage('ov::ask-for-image-path', async (win) => {
      const filters = [{ name: t('dialog.images'), extensions: [...IMAGE_EXTENSIONS] }]
      return (await runtime.dialog.open(win, { filters }))[0] ?? ''
    })
  }
}
