/** What pages ask about pandoc, and about the document whose styles an export to Word takes. */
import { join } from 'node:path'
import type { Win } from 'runtime'
import { app } from '../application'
import { t } from '../i18n'
import { onMessage } from '../ipc'
import { log } from '../logger'
import { runtime } from '../runtime'
import { tellFailure } from '../tellFailure'
import { hasPandoc, locatePandoc, pandocWriteDefaultReferenceDocx, promptForPandoc } from './pandoc'

/**
 * Keeps two preferences, pandocPath and exportReferenceDocx, up to date from what pages send or
 * the user picks in a dialog. A dialog that yields no path leaves the stored value as it was.
 */
const wordDocument = () => ({ name: t('dialog.wordDocument'), extensions: ['docx'] })

export function registerConversionSettings(): void {
  onMessage('ov::ask-for-pandoc-path', async (win, path) => {
    // An empty string undoes an earlier choice, as findPandoc passes over it. Only locatePandoc
    // runs the program before storing its path.
    if (typeof path === 'string') app.preferences.setItem('pandocPath', path)
    else await locatePandoc(win)
  })
  onMessage('ov::ask-for-export-reference-docx', async (win, path) => {
    // Just null or undefined opens the dialog; an empty string is stored as it is.
    const chosen = path ?? (await runtime.dialog.open(win, { filters: [wordDocument()] }))[0]
    if (chosen !== undefined) app.preferences.setItem('exportReferenceDocx', chosen)
  })
  onMessage('ov::create-export-reference-docx', createReferenceDocx)
}

async function createReferenceDocx(win: Win): Promise<void> {
  if (!hasPandoc()) {
    await promptForPandoc(win, 'export')
    return
  }
  const defaultPath = join(runtime.folder('documents'), 'reference.docx')
  const path = await runtime.dialog.save(win, { defaultPath, filters: [wordDocument()] })
  if (!path) return
  try {
    await pandocWriteDefaultReferenceDocx(path)
    // Comes after the write, so that a failed one leaves the former preference in place.
    app.preferences.setItem('exportReferenceDocx', path)
    await runtime.shell.openPath(path)
  } catch (error) {
    log.error('Failed to create reference docx:', error)
    tellFailure(win, t('dialog.exportWarning'), error)
  }
}
