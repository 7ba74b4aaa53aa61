/** Screenshots, which only macOS lets a program take: the user selects a part of the screen. */
import { execFile } from 'node:child_process'
import { existsSync } from 'node:fs'
import { join } from 'node:path'
import { promisify } from 'node:util'
import type { Win } from 'runtime'
import { app } from '../application'
import { push } from '../ipc'
import { log } from '../logger'

/**
 * Lets the user select a part of the screen, stores the picture under a name made from the local
 * time, and copies it to the clipboard. The page hears of the file before the copying begins, so a
 * copy that fails is only logged.
 */
const run = promisify(execFile)

/** "2027-03-03-09-05-07-screenshot.png" */
function screenshotName(date: Date): string {
  // Months count from 0, hence the + 1. Two digits each make names sort by time.
  const parts = [date.getMonth() + 1, date.getDate(), date.getHours(), date.getMinutes(), date.getSeconds()]
  return [date.getFullYear(), ...parts.map((part) => String(part).padStart(2, '0')), 'screenshot.png'].join('-')
}

/**
 * The path comes in as an argument, not as script text, so quotes in it need no escaping.
 */
const COPY_IMAGE = 'on run {file}\nset the clipboard to (read (POSIX file file) as «class PNGf»)\nend run'

export async function takeScreenshot(win: Win): Promise<void> {
  if (process.platform !== 'darwin') return
  const file = join(app.dataCenter.getItem('screenshotFolderPath'), screenshotName(new Date()))
  try {
    await run('screencapture', ['-i', file])
  } catch (error) {
    log.error(error)
    return
  }
  // The user may have cancelled the selection.
  const isTaken = existsSync(file)
  push(win, 'ov::screenshot-captured', isTaken ? file : '')
  if (isTaken) await run('osascript', ['-e', COPY_IMAGE, file]).catch((error) => log.error(error))
}
