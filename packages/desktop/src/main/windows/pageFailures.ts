/** A page that has crashed or does not answer: what its window can still do is decided by the user. */
import { setTimeout as sleep } from 'node:timers/promises'
import type { Win } from 'runtime'
import { app } from '../application'
import { t } from '../i18n'
import { ignoreClosed } from '../ipc'
import { log } from '../logger'
import { runtime } from '../runtime'

/** Until somebody who waits for a page that hangs is asked again. */
const PATIENCE = 20_000
/** A page has been silent for up to so long when it counts as hanging. */
const SILENCE = 20_000

export class PageFailures {
  private isHanging = false
  private hasCrashed = false
  private closeAskedAt = Number.NEGATIVE_INFINITY

  constructor(
    private readonly win: Win,
    private readonly reload: () => void,
  ) {
    win.on('unresponsive', () => {
      this.isHanging = true
      log.warn(`The page of window ${win.id} does not answer.`)
      // Somebody who has asked for the close already needs no second question.
      if (performance.now() - this.closeAskedAt < SILENCE) app.windowManager.close(win)
      else this.hangs().catch(ignoreClosed)
    })
    win.on('responsive', () => {
      this.isHanging = false
    })
    win.on('crashed', () => {
      this.isHanging = false
      this.hasCrashed = true
      this.crashed().catch(ignoreClosed)
    })
  }

  get canAnswer(): boolean {
    return !this.isHanging && !this.hasCrashed
  }

  /** The page has been asked whether its window may close. */
  closeAsked(): void {
    this.closeAskedAt = performance.now()
  }

  /** Another page takes its place. */
  forget(): void {
    this.isHanging = false
    this.hasCrashed = false
  }

  private async crashed(): Promise<void> {
    log.error('The renderer process has crashed unexpected or is killed (crashed).')
    const { response } = await runtime.dialog.message(this.win, {
      type: 'warning',
      message: t('crash.title'),
      detail: t('crash.pageEnded'),
      buttons: [t('dialog.close'), t('crash.reload'), t('crash.keepOpen')],
      defaultId: 1,
      cancelId: 2,
    })
    if (this.win.isDestroyed) return
    if (response === 0) app.windowManager.close(this.win)
    if (response === 1) this.reload()
  }

  /** Its frame's button does nothing meanwhile: the browser waits for the page's word. */
  private async hangs(): Promise<void> {
    while (this.isHanging && !this.win.isDestroyed) {
      const { response } = await runtime.dialog.message(this.win, {
        type: 'warning',
        message: t('crash.hangs'),
        detail: t('crash.hangsDetail'),
        buttons: [t('crash.wait'), t('dialog.close')],
        defaultId: 0,
        cancelId: 0,
      })
      if (response === 1) this.win.close()
      await sleep(PATIENCE, undefined, { ref: false })
    }
  }
}
