/*
 * Runs CodeMirror in a real browser page, because scroll positions and key handling depend on true
 * layout and focus. Two tests bring a line to a wanted place in a scrolling container and check
 * that it stays there, once while text is inserted above it and once while heights among wrapped
 * lines are still being measured. The last one types keys and compares text and selection with a
 * string in which bars mark the selection. Each view is destroyed at the end of its run, and the
 * page is emptied after each test.
 */
import { EditorView } from '@codemirror/view'
import { afterEach, expect, test } from 'vitest'
import { userEvent } from 'vitest/browser'
import { scrollSourceEditorToLine } from '../../src/renderer/src/components/sourceMode/scrollToLine'
import { createState, replaceText, showLine, textOf } from '../../src/renderer/src/components/sourceMode/sourceEditor'

// The zoom sits on the root element and would outlive the test. Emptying the body also takes away
// the style element that one test puts there.
afterEach(() => {
  document.documentElement.style.zoom = ''
  document.body.replaceChildren()
})

const text = Array.from({ length: 200 }, (_, line) => `line ${line}`).join('\n')

test.for([1, 2])('a line that was gone to stays in its place in a window zoomed by %d', async (zoom) => {
  document.documentElement.style.zoom = `${zoom}`
  const container = document.createElement('div')
  container.style.cssText = 'height: 200px; overflow: auto'
  document.body.append(container)
  const view = new EditorView({ doc: text, parent: container })
  const isOnTop = () => {
    // CodeMirror draws just the lines near the viewport, so the line may be absent. The distance
    // is then undefined and the poll goes on.
    const line = [...container.querySelectorAll('.cm-line')].find(({ textContent }) => textContent === 'line 120')
    const distance = line && line.getBoundingClientRect().top - container.getBoundingClientRect().top
    // The tolerance grows with the zoom: below 8 at zoom 1, below 16 at zoom 2.
    return distance !== undefined && distance >= 0 && distance < 8 * zoom
  }

  scrollSourceEditorToLine(view, 120, container)
  await expect.poll(isOnTop).toBe(true)
  replaceText(view, text.replace('line 3\n', 'line 3\n\nsomebody wrote\n\nthese\n'), container)
  await expect.poll(isOnTop).toBe(true)
  view.destroy()
})

test('a line among wrapped ones stands at once where it is wanted, and stays there', async () => {
  const style = document.createElement('style')
  // Larger bold text makes drawn lines differ in height from plain ones, so a position estimated
  // from plain lines would be off.
  style.textContent = '.cm-strong { font-size: 1.2em }'
  const container = document.createElement('div')
  container.style.cssText = 'height: 600px; width: 700px; overflow: auto'
  document.body.append(style, container)
  const words = '**Words** that wrap. '.repeat(30)
  const doc = `# Head\n\n${words}\n\n- ${words}\n- ${words}\n\n`.repeat(60)
  for (const top of [20, 120, 480]) {
    const state = createState(doc, { theme: '', textDirection: 'ltr', name: '' }, () => {})
    const view = new EditorView({ state, parent: container })
    const place = { line: 296, ch: 200, top }
    // The place counts lines from 0, the document from 1. One repeat has 7 lines, and 296 = 42 * 7
    // + 2, which is the long wrapped paragraph.
    const position = state.doc.line(place.line + 1).from + place.ch
    view.dispatch({ selection: { anchor: position }, scrollIntoView: true })
    view.focus()
    showLine(view, place, container)
    // A position that is not drawn has no coordinates. Infinity then fails the comparison.
    const distance = () => Math.abs((view.coordsAtPos(position)?.top ?? Infinity) - top)
    expect(distance(), `${top}`).toBeLessThan(2)
    // Leaves time for measurements that come after the first drawing and could still shift the
    // line.
    await new Promise((done) => setTimeout(done, 100))
    expect(distance(), `${top} later`).toBeLessThan(2)
    view.destroy()
  }
})

/** The caret, or both ends of what is selected, at "|". */
test.for([
  ['all:\n\tcc x|\n', '{Enter}ld', 'all:\n\tcc x\n\tld|\n'],
  ['\t |x', '{Enter}', '\t \n\t |x'],
  ['  |  x', '{Enter}', '  \n  |  x'],
  ['f() {|}', '{Enter}', 'f() {\n|}'],
  ['|\t\ta\n    b\n|c', '{Shift>}{Tab}{/Shift}', '|\ta\n  b\n|c'],
  ['\ta|\n\n- b|', '{Tab}', '\t\ta|\n\n  - b|'],
  ['a|b', '{Tab}', 'a\t|b'],
])('indentation keeps its tabs: %j %s', async ([before = '', keys = '', after]) => {
  // One bar gives two parts, hence a caret. Two bars give three, even when the last is empty:
  // "\ta|\n\n- b|" leaves rest as [''], which makes it a range.
  const [head = '', selected = '', ...rest] = before.split('|')
  const isRange = rest.length > 0
  const view = new EditorView({
    state: createState(before.replaceAll('|', ''), { theme: '', textDirection: 'ltr', name: '' }, () => {}),
    parent: document.body,
  })
  view.dispatch({ selection: { anchor: head.length, head: head.length + (isRange ? selected.length : 0) } })
  view.focus()
  await userEvent.keyboard(keys)
  const { from, to } = view.state.selection.main
  const text = textOf(view.state.doc)
  const end = isRange ? `|${text.slice(to)}` : text.slice(to)
  expect(`${text.slice(0, from)}|${text.slice(from, to)}${end}`).toBe(after)
  view.destroy()
})
