/** While suggesting, whatever cannot be recorded as a suggestion is refused, and the user is told why. */
import type { SuggestBlockedReason } from 'vorna'
import { t } from '../../i18n'
import { notification } from '../../services/notification'
import { useReviewStore } from '../../store/review'

/** A held key must not fill the window with notices; another reason is news. */
const QUIET_TIME = 3000

export function createSuggestGuard() {
  const lastBlockedNotice = new Map<string, number>()

  function showSuggestBlocked(reason: SuggestBlockedReason | 'source-mode'): void {
    const now = performance.now()
    if (now - (lastBlockedNotice.get(reason) ?? Number.NEGATIVE_INFINITY) < QUIET_TIME) return
    lastBlockedNotice.set(reason, now)
    const title = t('review.suggest.title')
    notification.notify({ title, type: 'warning', message: t(`review.suggest.blocked.${reason}`) })
  }

  return {
    showSuggestBlocked,
    /** Runs a command that changes the document's structure, unless suggesting. */
    refuseWhileSuggesting(command: () => void): void {
      if (useReviewStore().suggesting === null) command()
      else showSuggestBlocked('structure')
    },
  }
}
export type SuggestGuard = ReturnType<typeof createSuggestGuard>
