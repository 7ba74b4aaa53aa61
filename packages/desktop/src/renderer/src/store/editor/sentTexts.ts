/** Requests to write a tab's text, and their answers. */
import type { SaveRequest } from '../../../../common/records'
import type { OpenDocument, SentText } from '../../documents/openDocument'
import { adjustTrailingNewlines } from '../../util/trailingNewlines'
import { getUniqueId } from '../../util/uniqueId'
import { getOptionsFromState, waitsForDecision } from '../tabs'

interface RequestOptions {
  defaultPath?: string
  closesTab?: boolean
  isAutomatic?: boolean
}

export function createSaveRequest(
  tab: OpenDocument,
  { defaultPath, closesTab = false, isAutomatic = false }: RequestOptions = {},
): SaveRequest {
  // Its rule may have been chosen since the last edit.
  if (!tab.isSaved) tab.markdown = adjustTrailingNewlines(tab.markdown, tab.trimTrailingNewline)
  const { filename, pathname, markdown } = tab
  const options = getOptionsFromState(tab)
  const id = getUniqueId()
  const isContested = tab.notifications.some(waitsForDecision)
  // Whoever decides not to write over the other text needs the other answers.
  if (isContested)
    for (const [index, notice] of tab.notifications.entries())
      if (notice.isHidden) tab.notifications[index] = { ...notice, isHidden: false }
  tab.sent.push({
    id,
    pathname,
    markdown,
    options,
    closesTab,
    isAutomatic,
    isWritten: false,
    sentAt: performance.now(),
  })
  const request = { id, filename, pathname, markdown, options, isContested }
  return { ...request, ...(defaultPath !== undefined && { defaultPath }) }
}

interface Sent {
  tab: OpenDocument
  sent: SentText
}

/** Nothing for the request of a tab that has closed: no answer concerns it any more. */
export function findSent(tabs: readonly OpenDocument[], requestId: string): Sent | undefined {
  for (const tab of tabs) {
    const sent = tab.sent.find(({ id }) => id === requestId)
    if (sent) return { tab, sent }
  }
}

/** Called with the answer to a request. */
export function settleSent(tabs: readonly OpenDocument[], requestId: string, isWritten: boolean): Sent | undefined {
  const found = findSent(tabs, requestId)
  if (found?.sent.closesTab) found.sent.isWritten = isWritten
  else if (found) found.tab.sent = found.tab.sent.filter(({ id }) => id !== requestId)
  return found
}

/** A cancelled dialog gives no answer: whoever waits for one does so for this many milliseconds. */
export const ANSWER_PATIENCE = 3000

/** Somebody has just saved the tab as it is now. */
export function isBeingWritten({ sent, pathname, markdown }: OpenDocument): boolean {
  const latest = sent.at(-1)
  if (!latest || latest.closesTab || performance.now() - latest.sentAt > ANSWER_PATIENCE) return false
  return pathname !== '' && latest.pathname === pathname && latest.markdown === markdown
}
