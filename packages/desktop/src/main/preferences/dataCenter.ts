/** User data that is no preference: image folders and the image uploader. */
import { mkdirSync } from 'node:fs'
import { join } from 'node:path'
import { IMAGE_EXTENSIONS } from '../../common/filesystem'
import { t } from '../i18n'
import { handleMessage, onMessage } from '../ipc'
import { log } from '../logger'
import { runtime } from '../runtime'
import { SettingsFile, type SettingsSchema } from './settingsFile'

/**
 * Names the same keys as UserData below; a key added to one belongs in the other too.
 */
const schema: SettingsSchema = {
  imageFolderPath: { type: 'string' },
  screenshotFolderPath: { type: 'string' },
  webImages: { type: 'array' },
  cloudImages: { type: 'array' },
  currentUploader: { type: 'string' },
}

/** Pages store keys of their own beside these, `cliScript` among them. */
interface UserData {
  imageFolderPath: string
  screenshotFolderPath: string
  webImages: unknown[]
  cloudImages: unknown[]
  currentUploader: string
}

export class DataCenter extends SettingsFile<UserData> {
  constructor(folder: string) {
    super(folder, 'dataCenter', schema)
    // A missing or damaged file is filled up with defaults; a sound one gets none here, even if it
    // lacks a key.
    if (!this.existed || this.damaged) this.begin(folder)
    // Uploaders of earlier versions.
    else if (['none', 'github'].includes(this.getItem('currentUploader'))) this.setItem('currentUploader', 'picgo')
    this.listen()
  }

  private begin(folder: string): void {
    const defaults: UserData = {
      imageFolderPath: join(folder, 'images'),
      screenshotFolderPath: join(folder, 'screenshot'),
      webImages: [],
      cloudImages: [],
      currentUploader: 'picgo',
    }
    // What could be read wins over the defaults, and keys of the pages survive. A file that yields
    // only an imageFolderPath keeps it and gains the other four.
    this.replace({ ...defaults, ...this.getAll() })
    try {
      mkdirSync(defaults.screenshotFolderPath, { recursive: true })
    } catch (error) {
      log.error('There is no folder for screenshots:', error)
    }
  }

  /**
   * The folder is made first: if that fails, the error reaches the caller and the old path stays
   * stored. A folder that exists already is no error.
   */
  override setItem(key: string, value: unknown): void {
    if (key === 'screenshotFolderPath') mkdirSync(String(value), { recursive: true })
    super.setItem(key, value)
  }

  private listen(): void {
    onMessage('ov::ask-for-user-data', (win) => this.sendTo(win))
    onMessage('ov::set-user-data', (_win, settings) => this.setItems(settings))
    onMessage('ov::ask-for-modify-image-folder-path', async (win, path) => {
      // A page that sends no path gets a dialog; when that is cancelled, nothing is stored.
      const chosen = path || (await runtime.dialog.open(win, { directories: true }))[0]
      if (chosen) this.setItem('imageFolderPath', chosen)
    })
    // Only answers with the chosen file and stores nothing; the empty text means that none was
    // chosen.
    handleMessage('ov::ask-for-image-path', async (win) => {
      const filters = [{ name: t('dialog.images'), extensions: [...IMAGE_EXTENSIONS] }]
      return (await runtime.dialog.open(win, { filters }))[0] ?? ''
    })
  }
}
