/** Every road by which a document of a page reaches the disk. */
import { existsSync } from 'node:fs'
import { basename, join } from 'node:path'
import { setImmediate as nextTurn } from 'node:timers/promises'
import type { Win } from 'runtime'
import { withColon } from '../../common/colon'
import type { SaveArguments, SaveRequest } from '../../common/records'
import { shownName } from '../../common/shownName'
import { app } from '../application'
import { toError } from '../exceptionHandler'
import { MissingCharacter, writeMarkdownFile } from '../filesystem'
import type { FileStamp } from '../filesystem/fileStamp'
import { proposeFileName } from '../filesystem/title'
import { getLanguage, t } from '../i18n'
import { onMessage, push } from '../ipc'
import { log } from '../logger'
import { runtime } from '../runtime'
import { explain } from '../tellFailure'
import { openFilesOf } from '../watcher'
import { getRestoreBufferId } from '../windows/restoreBufferId'
import { fileTurns } from './fileTurns'
import { askForPath, confirmLoss, withExtension } from './targetPath'

/** What the log says before the error. */
const SAVING = 'Error while saving:'

/** It waits for the answer to a question, and its text is as old as `askedAt`. */
type AskedRequest = SaveRequest & { askedAt?: number }

const waiting = (documents: SaveRequest[]): AskedRequest[] => {
  const askedAt = performance.now()
  return documents.map((document) => ({ ...document, askedAt }))
}

type SaveOutcome = { id: string; state: 'saved' | 'cancelled' } | { id: string; state: 'failed'; error: Error }

export function registerSaveHandlers(): void {
  onMessage('ov::response-file-save', async (win, ...args) => {
    await handleResponseForSave(win, toRequest(args))
  })
  onMessage('ov::response-file-save-as', async (win, ...args) => {
    await handleResponseForSaveAs(win, toRequest(args))
  })
  onMessage('ov::save-tabs', async (win, documents) => {
    await saveAll(win, documents)
  })
  onMessage('ov::save-and-close-tabs', saveAndCloseTabs)
  onMessage('ov::close-window-confirm', confirmWindowClose)
}

const toRequest = (args: SaveArguments): SaveRequest => {
  const [id, filename, pathname, markdown, options, defaultPath, isAutomatic, isContested] = args
  return { id, filename, pathname, markdown, options, defaultPath, isAutomatic, isContested }
}

/** Saves to the document's own path; a document without one gets it from the user. */
async function handleResponseForSave(win: Win, request: AskedRequest): Promise<SaveOutcome> {
  const { id, pathname, isAutomatic, isContested } = request
  if (pathname) {
    const path = withExtension(pathname)
    if (isContested && existsSync(path)) {
      if (!(await confirmLoss(win, path))) return { id, state: 'cancelled' }
      // This answer is about the file as it is now.
      request.askedAt = undefined
    }
    return openFilesOf(win)?.find(path)?.hasVolumeGone && !isAutomatic
      ? askAndWrite(win, request, path, SAVING)
      : write(win, request, path, SAVING)
  }
  return askAndWrite(win, request, proposePath(request), SAVING)
}

/** Asks for the path in any case. */
async function handleResponseForSaveAs(win: Win, request: SaveRequest): Promise<SaveOutcome> {
  return askAndWrite(win, request, request.pathname || proposePath(request), 'Error while save as:')
}

const proposePath = ({ markdown, filename, defaultPath }: SaveRequest): string =>
  join(defaultPath || runtime.folder('documents'), `${proposeFileName(markdown, filename)}.md`)

async function askAndWrite(
  win: Win,
  request: AskedRequest,
  defaultPath: string,
  failure: string,
): Promise<SaveOutcome> {
  const path = await askForPath(win, defaultPath)
  return path ? write(win, request, path, failure, true) : { id: request.id, state: 'cancelled' }
}

/** Another program has just changed the file: the page puts the question to the user, who may save again. */
class ChangedOutside extends Error {}

/** A place that was just chosen is meant as it stands. */
function write(win: Win, request: AskedRequest, path: string, failure: string, isChosen = false): Promise<SaveOutcome> {
  const { id, pathname, markdown, options, isAutomatic = false } = request
  const isOwnPath = pathname !== '' && withExtension(pathname) === path
  const files = openFilesOf(win)
  const findOwn = () => (isOwnPath ? files?.find(path) : undefined)
  return fileTurns.take([path, findOwn()?.pathname ?? path], async () => {
    const own = findOwn()
    const target = (!isChosen && own?.pathname) || path
    const file = own?.pathname === target ? own : undefined
    const lastLook = async () => {
      if (await file?.changedMeanwhile(isAutomatic, request.askedAt)) throw new ChangedOutside()
    }
    let stamp: FileStamp
    try {
      // Writing takes a while, in which the file can change once more.
      await lastLook()
      stamp = await writeMarkdownFile(target, markdown, options, lastLook)
    } catch (reason) {
      if (reason instanceof ChangedOutside) {
        if (!isAutomatic) push(win, 'ov::tab-save-overtaken', id)
        return { id, state: 'cancelled' }
      }
      const error = toError(reason)
      log.error(failure, error)
      push(win, 'ov::tab-save-failure', id, explain(error), error instanceof MissingCharacter)
      return { id, state: 'failed', error }
    }
    // Another tab of the window may have the file open, so this counts for new paths too.
    files?.saved(target, stamp)
    if (isOwnPath) {
      // The page takes it for the tab's text only if it hears in which file it stands.
      if (target === path) push(win, 'ov::tab-saved', id)
      else push(win, 'ov::set-pathname', { id, pathname: target, filename: basename(target) })
      return { id, state: 'saved' }
    }
    if (pathname) {
      files?.moved(pathname, target, stamp)
    } else {
      files?.add(target, stamp)
      app.menu.addRecentlyUsedDocument(target)
    }
    push(win, 'ov::set-pathname', { id, pathname: target, filename: basename(target) })
    return { id, state: 'saved' }
  })
}

const saveAll = (win: Win, documents: AskedRequest[]): Promise<SaveOutcome[]> =>
  Promise.all(documents.map((document) => handleResponseForSave(win, document)))

/** What to do with unsaved documents; null when the user wants to go on with them. */
async function showUnsavedFilesMessage(win: Win, documents: SaveRequest[]): Promise<'save' | 'discard' | null> {
  const count = documents.length
  const names = documents.map(({ filename }) => shownName(filename))
  const type = t(count === 1 ? 'dialog.file' : 'dialog.files')
  // The tab may be any, also one that nobody sees.
  const answer = await askToSave(
    win,
    names.join(', '),
    t('dialog.saveChanges', { count, type, files: names.join('\n') }),
  )
  // The box has to be gone before a save dialog opens.
  if (answer === 'save') await nextTurn()
  return answer
}

/** Says which button it is that loses the changes. */
const explainLoss = (button: string): string => withColon(t(button), t('dialog.changesWillBeLost'), getLanguage())

/** Null when the user wants to go on. */
export async function askToSave(win: Win, title: string, message: string): Promise<'save' | 'discard' | null> {
  const { response } = await runtime.dialog.message(win, {
    type: 'warning',
    title,
    message,
    detail: explainLoss('dialog.dontSave'),
    buttons: [t('dialog.save'), t('dialog.dontSave'), t('dialog.cancel')],
    defaultId: 0,
    cancelId: 2,
  })
  return (['save', 'discard'] as const)[response] ?? null
}

/** What each window asks about, one after the other. */
const questions = new WeakMap<Win, AskedRequest[][]>()

async function saveAndCloseTabs(win: Win, documents: SaveRequest[]): Promise<void> {
  const asked = questions.get(win)
  if (asked) {
    asked.push(waiting(documents))
    return
  }
  const queue = [waiting(documents)]
  questions.set(win, queue)
  try {
    for (const [place, next] of queue.entries()) {
      if (place > 0 && next[0]) push(win, 'ov::show-asked-tab', next[0].id)
      // Whoever goes on with one document goes on with those behind it.
      if (!(await askAndClose(win, next))) break
    }
  } finally {
    questions.delete(win)
  }
}

/** Answers whether all of them close. */
async function askAndClose(win: Win, documents: AskedRequest[]): Promise<boolean> {
  const answer = await showUnsavedFilesMessage(win, documents)
  if (answer === 'discard') {
    push(
      win,
      'ov::force-close-tabs-by-id',
      documents.map(({ id }) => id),
    )
    return true
  }
  if (answer !== 'save') return false
  const outcomes = await saveAll(win, documents)
  const saved = outcomes.filter(isSaved)
  push(
    win,
    'ov::force-close-tabs-by-id',
    saved.map(({ id }) => id),
  )
  return saved.length === documents.length
}

async function confirmWindowClose(win: Win, documents: SaveRequest[]): Promise<void> {
  const asked = waiting(documents)
  const answer = await showUnsavedFilesMessage(win, documents)
  if (!answer) return
  const outcomes = answer === 'save' ? await saveAll(win, asked) : []
  const failure = outcomes.find((outcome) => outcome.state === 'failed')
  // A cancelled save dialog is a wish to stay, unless there is something worse to tell.
  const isFinished = failure ? await closesAfterFailure(win, failure.error) : outcomes.every(isSaved)
  if (!isFinished) return
  app.editorBufferStore.discard(getRestoreBufferId(win))
  app.windowManager.close(win)
}

const isSaved = ({ state }: SaveOutcome): boolean => state === 'saved'

async function closesAfterFailure(win: Win, error: Error): Promise<boolean> {
  log.error('Error while saving before quit:', error)
  const { response } = await runtime.dialog.message(win, {
    type: 'error',
    message: t('dialog.saveFailure'),
    detail: `${explain(error)}\n${explainLoss('dialog.close')}`,
    buttons: [t('dialog.close'), t('dialog.keepOpen')],
    defaultId: 1,
    cancelId: 1,
  })
  return response === 0
}
