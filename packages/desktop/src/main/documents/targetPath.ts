import { existsSync } from 'node:fs'
import { basename, extname, resolve } from 'node:path'
import type { Win } from 'runtime'
import { EXPORT_FORMATS } from '../../common/exportFormats'
import { t } from '../i18n'
import { push } from '../ipc'
import { runtime } from '../runtime'

/** A document without extension would not be found again among the documents. */
export const withExtension = (path: string): string => resolve(extname(path) ? path : `${path}.md`)

/** The same for a name that the user has typed: "Dr. Smith" and "Notes 1.1.2027" have full stops, but no extension. */
export const completeName = (path: string): string =>
  withExtension(/^\.[a-z\d]*[a-z][a-z\d]*$/i.test(extname(path)) ? path : `${path}.md`)

export const confirmReplacement = (win: Win, path: string): Promise<boolean> =>
  confirm(win, t('dialog.fileExists', { filename: basename(path) }))

/** Another program has written the document since it was read. */
export const confirmLoss = (win: Win, path: string): Promise<boolean> =>
  inTurn(win, () => confirm(win, t('dialog.replaceChanged', { filename: basename(path) })))

/** Markdown under the name of a Word document would be a false one. */
const confirmExport = (win: Win, path: string): Promise<boolean> =>
  confirm(win, t('dialog.exportInstead', { name: basename(path) }), t('menu.file.export'))

/** Whatever is lost then does not come back. */
export async function confirm(win: Win, message: string, action = t('dialog.replace')): Promise<boolean> {
  const { response } = await runtime.dialog.message(win, {
    type: 'warning',
    message,
    buttons: [action, t('dialog.cancel')],
    defaultId: 1,
    cancelId: 1,
  })
  return response === 0
}

const dialogs = new WeakMap<Win, Promise<unknown>>()

/** One dialog after the other, when several documents of a window are saved at once. */
function inTurn<Answer>(win: Win, ask: () => Promise<Answer>): Promise<Answer> {
  const answer = Promise.resolve(dialogs.get(win)).then(ask)
  dialogs.set(
    win,
    answer.catch(() => {}),
  )
  return answer
}

/** Shows a save dialog. The empty text when the user changes their mind. */
export const askForPath = (win: Win, defaultPath: string): Promise<string> =>
  inTurn(win, () => choosePath(win, defaultPath))

async function choosePath(win: Win, defaultPath: string): Promise<string> {
  const chosen = win.isDestroyed ? '' : await runtime.dialog.save(win, { defaultPath })
  if (!chosen) return ''
  const path = completeName(chosen)
  const format = EXPORT_FORMATS.find(({ extension }) => path.toLowerCase().endsWith(extension))
  if (format) {
    if (await confirmExport(win, path)) push(win, 'ov::show-export-dialog', format.type)
    return ''
  }
  // The dialog has asked about the name that was typed, not about the one with ".md".
  const isUnconfirmed = path !== resolve(chosen) && existsSync(path)
  return isUnconfirmed && !(await confirmReplacement(win, path)) ? '' : path
}
