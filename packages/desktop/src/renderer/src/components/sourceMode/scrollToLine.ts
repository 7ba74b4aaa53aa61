import type { EditorView } from '@codemirror/view'

const DURATION = 300
/** Lines that come into view get their real height, which can move the target once more. */
const CORRECTIONS = 5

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
