import { rm } from 'node:fs/promises'
import { basename } from 'node:path'
import { NoTrash, type Win } from 'runtime'
import { shownName } from '../../common/shownName'
import { t } from '../i18n'
import { runtime } from '../runtime'
import { confirm } from './targetPath'

/** Where there is none, it is for the user to say whether the file or folder may be lost. */
export async function moveToTrash(win: Win, path: string): Promise<void> {
  try {
    await runtime.shell.trashItem(path)
  } catch (error) {
    if (!(error instanceof NoTrash)) throw error
    const question = t('dialog.noTrash', { name: shownName(basename(path)) })
    if (await confirm(win, question, t('preferences.spellchecker.customDictionary.delete')))
      await rm(path, { recursive: true })
  }
}
