/** The two views of a document as the stores know them: by bus events and commits. */
import type { IHistorySnapshot } from 'vorna'
import { bus, type FileChange } from '../../src/renderer/src/bus'
import type { useEditorStore } from '../../src/renderer/src/store/editor'
import {
  engineHistoryByTab,
  getSyntheticHistory,
  makeSyntheticHistory,
  resetSyntheticHistory,
} from '../../src/renderer/src/util/contentIds'

type EditorStore = ReturnType<typeof useEditorStore>

/** The rendered editor: typing waits for a frame or a flush, and undo steps are texts. */
export class RenderedView {
  text = ''
  private undoTexts: string[] = []
  private queued: string | null = null

  constructor(private readonly store: EditorStore) {
    bus.on('flush-active-editor', () => this.frame())
    bus.on('file-changed', (change) => this.show(change))
    bus.on('file-loaded', ({ id, markdown }) => {
      this.load(markdown, [])
      resetSyntheticHistory(id, markdown)
    })
  }

  type(text: string): void {
    this.queued = (this.queued ?? this.text) + text
  }
  frame(): void {
    if (this.queued === null) return
    const text = this.queued
    this.queued = null
    this.replace(text)
  }
  undo(): void {
    this.frame()
    const text = this.undoTexts.pop()
    if (text === undefined) return
    this.text = text
    this.commit()
  }

  private replace(text: string): void {
    if (text === this.text) return
    this.undoTexts.push(this.text)
    this.text = text
    this.commit()
  }
  private load(text: string, undoTexts: string[]): void {
    this.text = text
    this.undoTexts = undoTexts
    this.queued = null
  }
  private show({ id, markdown = '', cursor, history, vornaIndexCursor, isReload }: FileChange): void {
    if (vornaIndexCursor && !cursor && !history) this.replace(markdown)
    else if (isReload) {
      resetSyntheticHistory(id, markdown)
      this.replace(markdown)
    } else {
      const kept = engineHistoryByTab.get(id) as unknown as string[] | undefined
      this.load(markdown, [...(kept ?? [])])
      getSyntheticHistory(id, markdown)
    }
  }
  private commit(): void {
    const id = this.store.currentFile?.id
    if (!id) return
    engineHistoryByTab.set(id, [...this.undoTexts] as unknown as IHistorySnapshot)
    this.store.LISTEN_FOR_CONTENT_CHANGE({
      id,
      markdown: this.text,
      history: makeSyntheticHistory(id, this.text),
      toc: [],
    })
  }
}

const caret = { anchor: { line: 0, ch: 0 }, focus: { line: 0, ch: 0 } }

/** The source view, laid over the rendered one: every change is committed at once, without an id. */
export class SourceView {
  text: string
  private tabId: string
  private readonly handler = ({ id, markdown = '' }: { id: string; markdown?: string }) => {
    if (id !== this.tabId) this.commit()
    this.tabId = id
    this.text = markdown
  }

  constructor(private readonly store: EditorStore) {
    this.tabId = store.currentFile?.id ?? ''
    this.text = store.currentFile?.markdown ?? ''
    bus.on('file-changed', this.handler)
    bus.on('file-loaded', this.handler)
  }

  set(text: string): void {
    this.text = text
    this.commit()
  }
  private commit(): void {
    this.store.LISTEN_FOR_CONTENT_CHANGE({ id: this.tabId, markdown: this.text, vornaIndexCursor: caret })
  }
  leave(): void {
    bus.off('file-changed', this.handler)
    bus.off('file-loaded', this.handler)
    bus.emit('file-changed', { id: this.tabId, markdown: this.text, vornaIndexCursor: caret })
  }
}
