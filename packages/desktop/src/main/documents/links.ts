import { existsSync, realpathSync } from 'node:fs'
import { basename, resolve } from 'node:path'
import type { Win } from 'runtime'
import type { LinkClickRequest } from '../../common/records'
import { shownName } from '../../common/shownName'
import { isDirectory, isMarkdownFile, isStream } from '../filesystem'
import { t } from '../i18n'
import { push } from '../ipc'
import { log } from '../logger'
import { runtime } from '../runtime'
import { isDangerousExecutableFile, isNamelessProgram } from './dangerousFiles'
import { openFileOrFolder, tellMissing } from './open'

/** The beginning of a web address: a dotted name, an address in numbers, or this machine. */
const URL_REG = /^https?:\/\/(?:[a-z0-9\-._~]+\.[a-z]{2,}|[0-9.]+|localhost|\[[a-f0-9.:]+\])(?::[0-9]{1,5})?(?:\/\S*)?/i

/** What the mail program or the telephone opens. */
const PROGRAM_REG = /^(?:mailto|tel):/i

/** Opens what a clicked link of a document leads to: a web page, another document, or any other file. */
export async function followLink(win: Win, { data, dirname }: LinkClickRequest): Promise<void> {
  const written = data?.href || data?.text
  if (!written) return
  const bracketed = /^<(.*)>$/s.exec(written)?.[1]
  const target = bracketed ?? written
  if (bracketed === undefined && /\s/.test(target)) {
    push(win, 'ov::show-notification', {
      title: t('dialog.linkWithSpaces'),
      type: 'error',
      message: t('dialog.linkWithSpacesDetail', {
        encoded: '<code>My%20Link.md</code>',
        bracketed: '<code>&lt;./My Link.md&gt;</code>',
      }),
    })
    return
  }
  if (URL_REG.test(target) || PROGRAM_REG.test(target)) {
    await runtime.shell.openExternal(target)
    return
  }
  if (/^[a-z0-9]+:\/\//i.test(target)) return

  const place = findPlace(target, dirname)
  if (!place) return
  const { path, anchor } = place
  if (isMarkdownFile(path)) openFileOrFolder(win, path, { anchor })
  else if (isStream(path)) tellMissing(win, path)
  else if (await isAccepted(win, path)) {
    const failure = await runtime.shell.openPath(path)
    if (failure) log.warn(`The link to "${path}" could not be opened: ${failure}`)
    // Other schemes never meant a file.
    if (!existsSync(path) && !/^[a-z][a-z0-9+.-]+:/i.test(target)) tellMissing(win, path)
  }
}

/** Null when the escapes of the link do not decode. Without "/" at its end: that would hide the name of the file. */
function findPlace(target: string, dirname: string): { path: string; anchor?: string } | null {
  const locate = (link: string): string => resolve(dirname, decodeURIComponent(link))
  try {
    const path = locate(target)
    const fragment = target.indexOf('#')
    // A link into another document names a place in it, unless a file is really called so.
    if (fragment < 1 || existsSync(path)) return { path }
    return { path: locate(target.slice(0, fragment)), anchor: target.slice(fragment + 1) }
  } catch {
    return null
  }
}

function findTarget(path: string): string {
  try {
    return realpathSync(path)
  } catch {
    return path
  }
}

/** A document from elsewhere may link to a program; nobody expects a click on text to run one. */
async function isAccepted(win: Win, path: string): Promise<boolean> {
  // What a folder is called says nothing, but for macOS, where applications are folders.
  if (process.platform !== 'darwin' && isDirectory(path)) return true
  // A symbolic link that came along may have a harmless name.
  const names = [path, findTarget(path)]
  if (!names.some((name) => isDangerousExecutableFile(name) || isNamelessProgram(name))) return true
  const { response } = await runtime.dialog.message(win, {
    type: 'warning',
    title: t('dialog.unsafeFileTitle'),
    message: t('dialog.unsafeFileMessage'),
    detail: t('dialog.unsafeFileDetail', { name: shownName(basename(path)) }),
    buttons: [t('dialog.cancel'), t('dialog.openAnyway')],
    defaultId: 0,
    cancelId: 0,
  })
  return response === 1
}
