/** One editor on one text, with clocks that `typing.ts` reads. */
import { EditorState } from '@codemirror/state'
import { EditorView } from '@codemirror/view'
import { Vorna } from '../../src'
import { loadFormulas } from '../../src/inlineRenderer/typesetter'
import '../../src/style/index.css'
import * as ui from '../../src/ui'
import { generateText } from '../../test/page/generateText'

interface IBenchEditor {
  /** Puts the caret into the middle of the document and scrolls there. */
  goToMiddle(): void
  /** Puts the caret into the longest text, at a share of its length. */
  goTo(share: number): void
  undo?(): void
  /** The whole Markdown after an edit. */
  read(): string
}

export interface IBench {
  prepare(size: number): void
  /** Prepares a text of one's own. */
  write(markdown: string): void
  /** Milliseconds until the first window of the prepared text was painted. */
  open(editor: 'vorna' | 'codemirror'): Promise<number>
  goToMiddle(): Promise<void>
  goTo(share: number): Promise<void>
  /** What another program has copied, at the caret. */
  paste(copied: Readonly<Record<string, string>>): Promise<void>
  undo(): Promise<void>
  /** Milliseconds from each key event to the end of the frame that shows it. */
  keys: number[]
  read(): { milliseconds: number; length: number }
}

declare global {
  interface Window {
    bench: IBench
  }
}

/** Resolves when a frame has been drawn: a message waits behind the rendering that follows the callbacks. */
const painted = () =>
  new Promise<number>((resolve) => {
    requestAnimationFrame(() => {
      const { port1, port2 } = new MessageChannel()
      port1.onmessage = () => resolve(performance.now())
      port2.postMessage(null)
    })
  })

// All of them stand by while somebody writes.
const { validEmoji: _, ...tools } = ui
for (const tool of Object.values(tools)) Vorna.use(tool)

function openVorna(markdown: string): IBenchEditor {
  const element = document.createElement('div')
  element.style.height = '100%'
  document.body.append(element)
  const vorna = new Vorna(element, { markdown })
  vorna.init()
  return {
    goToMiddle() {
      const { scrollPage } = vorna.editor
      const middle = scrollPage?.find(Math.floor(scrollPage.length() / 2))
      let content = middle?.firstContentInDescendant()
      while (content && content.blockName !== 'paragraph.content') content = content.nextContentInContext()
      if (!content) throw new Error('No paragraph in the second half.')
      const offset = Math.floor(content.text.length / 2)
      content.setCursor(offset, offset, true)
      content.domNode.scrollIntoView({ block: 'center' })
    },
    goTo(share) {
      const contents = vorna.editor.scrollPage?.drawnContents() ?? []
      const longest = contents.reduce((best, each) => (each.text.length > best.text.length ? each : best))
      const offset = Math.floor(longest.text.length * share)
      longest.setCursor(offset, offset, true)
      document.getSelection()?.focusNode?.parentElement?.scrollIntoView({ block: 'center' })
    },
    undo: () => vorna.undo(),
    read: () => vorna.getText(),
  }
}

function openCodeMirror(doc: string): IBenchEditor {
  const state = EditorState.create({ doc, extensions: [EditorView.lineWrapping] })
  const view = new EditorView({ state, parent: document.body })
  view.focus()
  return {
    goToMiddle() {
      const from = Math.floor(view.state.doc.length / 2)
      view.dispatch({ selection: { anchor: from }, effects: EditorView.scrollIntoView(from, { y: 'center' }) })
    },
    goTo(share) {
      view.dispatch({ selection: { anchor: Math.floor(view.state.doc.length * share) }, scrollIntoView: true })
    },
    read: () => view.state.doc.toString(),
  }
}

let editor: IBenchEditor | null = null
let text = ''

window.bench = {
  keys: [],
  prepare(size) {
    text = generateText(size)
  },
  write(markdown) {
    text = markdown
  },
  async open(name) {
    await painted()
    const start = performance.now()
    // As the window does before it shows a text.
    if (name === 'vorna') await loadFormulas(text)
    editor = name === 'vorna' ? openVorna(text) : openCodeMirror(text)
    return (await painted()) - start
  },
  async goToMiddle() {
    editor?.goToMiddle()
    await painted()
  },
  async goTo(share) {
    editor?.goTo(share)
    await painted()
  },
  async paste(copied) {
    const clipboardData = new DataTransfer()
    for (const [type, data] of Object.entries(copied)) clipboardData.setData(type, data)
    const target = document.getSelection()?.focusNode?.parentElement
    const before = editor?.read()
    target?.dispatchEvent(new ClipboardEvent('paste', { clipboardData, bubbles: true, cancelable: true }))
    while (editor?.read() === before) await painted()
  },
  async undo() {
    editor?.undo?.()
    await painted()
  },
  read() {
    const start = performance.now()
    const length = editor?.read().length ?? 0
    return { milliseconds: performance.now() - start, length }
  },
}

document.addEventListener(
  'keydown',
  async ({ timeStamp }) => {
    const end = await painted()
    window.bench.keys.push(end - timeStamp)
  },
  { capture: true },
)
