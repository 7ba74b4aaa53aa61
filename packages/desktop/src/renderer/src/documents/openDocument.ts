/**
 * One open document. Whatever the window remembers of it stands in this record, and goes with its tab. Its own fields
 * are reactive and nothing below them: texts, states and carets are replaced whole, so that a long document costs no
 * more than a short one.
 */
import type { EditorState } from '@codemirror/state'
import type { IHistorySnapshot, IPlainStart, IPublicCursorInput, IReadingPlace, ITextSteps } from 'vorna'
import { computed, shallowReactive } from 'vue'
import type { BufferedTabState, SaveOptions, TabCursor } from '../../../common/records'

/** What a new tab is made of. The template stands in `store/tabs`. */
export interface IFileState extends Omit<BufferedTabState, 'toDisk'> {
  searchMatches: { index: number; matches: Array<{ start: number; end: number; match: string }>; value: string }
  notifications: TabNotification[]
}
export interface TabNotification {
  msg: string
  showConfirm: boolean
  style: 'info' | 'warn' | 'crit'
  exclusiveType: string
  action: (confirmed: boolean) => void
  /** What "OK" does, in its place. */
  confirmText?: string
  /** One more answer. */
  alternative?: { text: string; action: () => void }
  /** Closed without an answer. It comes back when the tab is to be saved. */
  isHidden?: boolean
}

/**
 * A text that was sent to be written. That takes time, and its dialog may be cancelled without an answer; meanwhile
 * the writer types on, saves again or renames the file. So every request has an id of its own, which the main process
 * answers with, and the answer counts for exactly the text that went with it.
 */
export interface SentText {
  readonly id: string
  /** Empty when a dialog decides. */
  readonly pathname: string
  readonly markdown: string
  readonly options: SaveOptions
  /** The tab is to be closed once it is written: a second answer will name the request again. */
  readonly closesTab: boolean
  /** Nobody asked for it. */
  readonly isAutomatic: boolean
  readonly sentAt: number
  isWritten: boolean
}

/** A document as the rendered editor left it when another one took its place there. */
interface LeftDocument {
  text: string
  history: IHistorySnapshot
  cursor: TabCursor | null
  /** The same place among the editor's own blocks. */
  ownCursor: IPublicCursorInput | null
  ownPlace?: IReadingPlace
}

export interface OpenDocument extends IFileState {
  /** Whether its file holds the same: nothing would be lost with the tab. */
  readonly isSaved: boolean
  /** What its file held when it was last read or written, if that is known. */
  diskText?: string
  /** To be written even with that text: its file has gone, or is to get another form. */
  mustWrite: boolean
  /** On their way to the disk, oldest first. */
  sent: SentText[]
  /** Until it saves itself. */
  saveTimer?: ReturnType<typeof setTimeout>
  /** Somebody waits to hear that it is saved. */
  isSaveAwaited: boolean
  /** A text that could not be written, of which a notice has told. */
  failedText?: string
  /** It closes as soon as it is written. */
  isLeaving: boolean
  /** A long text as the main process keeps it for the case of a crash. */
  keptText?: string
  left?: LeftDocument
  source?: PlainText
  /** Since plain text lies over it: how the rendered editor held it before it followed that. */
  plainStart?: { text: string; document: IPlainStart }
}

/** The document as the plain-text editor has it, with the undo steps that were made there. */
interface PlainText {
  state: EditorState
  /** Those that were made since the document had the given text. */
  stepsSince(text: string): ITextSteps
}

/** Nothing that could be lost: the editor may put a lone line feed into an empty document. */
export const isBlankText = (markdown: string): boolean => /^\n*$/.test(markdown)

export function createOpenDocument(fields: Omit<IFileState, 'isSaved'>, diskText?: string): OpenDocument {
  const isSaved = computed(() => {
    const { pathname, markdown, diskText, mustWrite } = document
    if (mustWrite || diskText === undefined) return false
    // Without a file there is nothing to save in a blank document, whatever its line feeds.
    return markdown === diskText || (!pathname && isBlankText(markdown + diskText))
  })
  const document: OpenDocument = shallowReactive({
    ...fields,
    notifications: shallowReactive(fields.notifications),
    get isSaved() {
      return isSaved.value
    },
    diskText,
    mustWrite: false,
    sent: [],
    isSaveAwaited: false,
    isLeaving: false,
  })
  return document
}
