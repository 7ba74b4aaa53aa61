/** Suggest mode, notes and decisions, as menus, palette, toolbar and the review panel ask for them. */
import type { Vorna } from 'vorna'
import type { ReviewAction } from '../../../../../common/channels'
import { bus } from '../../../bus'
import { t } from '../../../i18n'
import { notification } from '../../../services/notification'
import { usePreferencesStore } from '../../../store/preferences'
import { useReviewStore } from '../../../store/review'
import { listenToBus } from '../../busListeners'
import type { ViewPlugin } from '../view'

type Decide = Parameters<Vorna['resolveAllCritics']>

/** What is decided in the whole document. */
const REVIEW_BULK: Readonly<Partial<Record<ReviewAction, Decide>>> = {
  'accept-all': ['accept', 'changes'],
  'reject-all': ['reject', 'changes'],
  'delete-comments': ['accept', 'comments'],
  finalize: ['accept', 'all'],
}

const tell = (key: string) => {
  notification.notify({ topic: 'review', title: t('review.notice.title'), type: 'info', message: t(key) })
}

export const review: ViewPlugin = ({ vorna: engine, suggestGuard }) => {
  const preferences = usePreferencesStore()
  const store = useReviewStore()

  function withInitials(next: (initials: string) => void): void {
    if (preferences.reviewInitials) next(preferences.reviewInitials)
    else bus.emit('review-initials-prompt', next)
  }

  function setSuggesting(initials: string | null): void {
    if (!engine.setSuggestMode(initials)) return
    store.SET_SUGGESTING(engine.suggestInitials)
    tell(initials === null ? 'review.suggest.off' : 'review.suggest.on')
  }

  function toggleSuggest(): void {
    if (store.suggesting !== null) setSuggesting(null)
    else if (preferences.sourceCode) suggestGuard.showSuggestBlocked('source-mode')
    else withInitials(setSuggesting)
  }

  function addComment(): void {
    // A selected picture has no caret, and the browser's own would stand at the start of the document.
    engine.editor.selection.leaveImage()
    const selection = engine.getSelection()
    withInitials((initials) => {
      // The question for them has taken the focus.
      if (selection) engine.editor.selection.setSelection(selection.anchor, selection.focus)
      engine.addComment(initials)
    })
  }

  /** The list follows the text after a pause. Who goes on at once means the marks as they stand in it now. */
  const showMarks = () => store.SET_MARKS(engine.getCriticMarks())

  return listenToBus({
    format: (type) => {
      if (type === 'critic-comment' && !preferences.sourceCode) addComment()
    },
    review: (action) => {
      if (action === 'toggle-suggest') return toggleSuggest()
      if (preferences.sourceCode) return
      if (action === 'accept-change' || action === 'reject-change') {
        const decision = action === 'accept-change' ? 'accept' : 'reject'
        if (!engine.resolveCriticAtCursor(decision)) tell('review.notice.noMarkAtCursor')
        return
      }
      const decide = REVIEW_BULK[action]
      if (!decide) return
      if (engine.resolveAllCritics(...decide) === 0) tell('review.notice.nothingToDo')
      showMarks()
    },
    'review-select': (index) => {
      if (!preferences.sourceCode) engine.selectCriticMark(index)
    },
    'review-decide': ({ index, decision }) => {
      if (preferences.sourceCode || !engine.selectCriticMark(index)) return
      engine.resolveCriticAtCursor(decision)
      showMarks()
    },
  })
}
