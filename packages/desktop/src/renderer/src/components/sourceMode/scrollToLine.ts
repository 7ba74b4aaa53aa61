import { ensureSyntaxTree, syntaxTree } from '@codemirror/language'
import type { EditorState } from '@codemirror/state'
import type { EditorView } from '@codemirror/view'

const DURATION = 300
/** Lines that come into view get their real height, which can move the target once more. */
const CORRECTIONS = 5

/** Milliseconds for reading a long text to its end. */
const PATIENCE = 2000

/** The line of the heading that stands at this place in the table of contents, which has none of lists and quotes. */
export function findHeadingLine(state: EditorState, index: number): number {
  const tree = ensureSyntaxTree(state, state.doc.length, PATIENCE) ?? syntaxTree(state)
  let count = 0
  for (let block = tree.topNode.firstChild; block; block = block.nextSibling)
    if (/Heading/.test(block.name) && count++ === index) return state.doc.lineAt(block.from).number - 1
  return -1
}

/**
 * Puts the caret at the start of the heading's words and the line near the top of the container. The browser's own smooth
 * scrolling breaks off when the editor measures new lines, so each frame aims anew.
 */
export function scrollSourceEditorToLine(view: EditorView, line: number, container?: HTMLElement): void {
  const { from, text } = view.state.doc.line(line + 1)
  const marker = /^ {0,3}#{1,6}[ \t]+/.exec(text)?.[0] ?? ''
  view.dispatch({ selection: { anchor: from + marker.length } })
  if (!container) return
  const start = container.scrollTop
  const begin = performance.now()
  let corrections = 0
  const step = () => {
    if (!view.dom.isConnected || from > view.state.doc.length) return
    const share = Math.min(1, (performance.now() - begin) / DURATION)
    // The editor's heights are those on the screen.
    const target = view.lineBlockAt(from).top / container.currentCSSZoom
    container.scrollTop = start + (target - start) * share * (2 - share)
    if (share === 1) corrections += 1
    if (corrections < CORRECTIONS) requestAnimationFrame(step)
  }
  requestAnimationFrame(step)
}
