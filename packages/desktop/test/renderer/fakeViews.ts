/** The two views of a document as the stores know them: by bus events and commits. */
import { bus, type FileChange } from '../../src/renderer/src/bus'
import type { useEditorStore } from '../../src/renderer/src/store/editor'

type EditorStore = ReturnType<typeof useEditorStore>

interface Left {
  text: string
  undoTexts: string[]
}

/** The rendered editor: typing waits for a frame or a flush, and undo steps are texts. */
export class RenderedView {
  text = ''
  private id = ''
  private undoTexts: string[] = []
  private queued: string | null = null
  private readonly left = new Map<string, Left>()

  constructor(private readonly store: EditorStore) {
    bus.on('flush-active-editor', () => this.frame())
    bus.on('file-changed', (change) => this.show(change))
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
  /** No step leads back behind another program's text. Here it ends all, since steps are whole texts. */
  private follow(text: string): void {
    if (text === this.text) return
    this.text = text
    this.undoTexts = []
    this.commit()
  }
  private show({ id, markdown, isUntouched, isReload, isChosen }: FileChange): void {
    // It begins with the current tab.
    this.id ||= id
    if (isUntouched !== undefined || isChosen) this.replace(markdown)
    else if (isReload) this.follow(markdown)
    else if (id !== this.id || markdown !== this.text) {
      this.left.set(this.id, { text: this.text, undoTexts: this.undoTexts })
      const { text, undoTexts } = this.left.get(id) ?? { text: markdown, undoTexts: [] }
      Object.assign(this, { id, text, undoTexts, queued: null })
      this.follow(markdown)
    }
  }
  private commit(): void {
    this.store.LISTEN_FOR_CONTENT_CHANGE({ id: this.id, markdown: this.text, toc: [] })
  }
}

const caret = { anchor: { line: 0, ch: 0 }, focus: { line: 0, ch: 0 } }

/** The source view, laid over the rendered one: every change is committed at once. */
export class SourceView {
  text: string
  private tabId: string
  private readonly handler = ({ id, markdown }: FileChange) => {
    if (id !== this.tabId) this.commit()
    this.tabId = id
    this.text = markdown
  }

  constructor(private readonly store: EditorStore) {
    this.tabId = store.currentFile?.id ?? ''
    this.text = store.currentFile?.markdown ?? ''
    bus.on('file-changed', this.handler)
  }

  set(text: string): void {
    this.text = text
    this.commit()
  }
  private commit(): void {
    this.store.LISTEN_FOR_CONTENT_CHANGE({ id: this.tabId, markdown: this.text, cursor: caret })
  }
  leave(): void {
    bus.off('file-changed', this.handler)
    bus.emit('file-changed', { id: this.tabId, markdown: this.text, cursor: caret, isUntouched: false })
  }
}
