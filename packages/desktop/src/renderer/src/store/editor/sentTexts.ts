/**
 * What was sent to be written. A save takes time, and its dialog may be cancelled without an answer;
 * meanwhile the writer types on, saves again or renames the file. So every request has an id of its own,
 * which the main process answers with, and the answer counts for exactly the text that went with it.
 */
import type { IFileState, SaveOptions, SaveRequest } from '../../../../common/records'
import { adjustTrailingNewlines } from '../../util/trailingNewlines'
import { getUniqueId } from '../../util/uniqueId'
import { getOptionsFromState, waitsForDecision } from '../tabs'

export interface SentText {
  readonly tabId: string
  /** Empty when a dialog decides. */
  readonly pathname: string
  readonly markdown: string
  readonly options: SaveOptions
  /** The tab is to be closed once it is written: a second answer will name the request again. */
  readonly closesTab: boolean
  /** Nobody asked for it. */
  readonly isAutomatic: boolean
  isWritten: boolean
  readonly sentAt: number
}

interface RequestOptions {
  defaultPath?: string
  closesTab?: boolean
  isAutomatic?: boolean
}

const sentTexts = new Map<string, SentText>()

export function createSaveRequest(
  tab: IFileState,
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
  const sent = { tabId: tab.id, pathname, markdown, options, closesTab, isAutomatic }
  sentTexts.set(id, { ...sent, isWritten: false, sentAt: performance.now() })
  const request = { id, tabId: tab.id, filename, pathname, markdown, options, isContested }
  return { ...request, ...(defaultPath !== undefined && { defaultPath }) }
}

export const findSentText = (requestId: string): SentText | undefined => sentTexts.get(requestId)

/** Called with the answer to a request. */
export function settleSentText(requestId: string, isWritten: boolean): SentText | undefined {
  const sent = sentTexts.get(requestId)
  if (sent?.closesTab) sent.isWritten = isWritten
  else sentTexts.delete(requestId)
  return sent
}

/** A cancelled dialog gives no answer: whoever waits for one does so for this many milliseconds. */
export const ANSWER_PATIENCE = 3000

/** Somebody has just saved the tab as it is now. */
export function isBeingWritten({ id, pathname, markdown }: IFileState): boolean {
  const latest = [...sentTexts.values()].findLast(({ tabId }) => tabId === id)
  if (!latest || latest.closesTab || performance.now() - latest.sentAt > ANSWER_PATIENCE) return false
  return pathname !== '' && latest.pathname === pathname && latest.markdown === markdown
}

/** For a closed tab: no answer concerns it any more. */
export function forgetSentTexts(tabId: string): void {
  for (const [id, sent] of sentTexts) if (sent.tabId === tabId) sentTexts.delete(id)
}
