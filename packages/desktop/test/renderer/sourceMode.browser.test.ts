import { EditorView } from '@codemirror/view'
import { afterEach, expect, test } from 'vitest'
import { scrollSourceEditorToLine } from '../../src/renderer/src/components/sourceMode/scrollToLine'
import { replaceText } from '../../src/renderer/src/components/sourceMode/sourceEditor'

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
    const line = [...container.querySelectorAll('.cm-line')].find(({ textContent }) => textContent === 'line 120')
    const distance = line && line.getBoundingClientRect().top - container.getBoundingClientRect().top
    return distance !== undefined && distance >= 0 && distance < 8 * zoom
  }

  scrollSourceEditorToLine(view, 120, container)
  await expect.poll(isOnTop).toBe(true)
  replaceText(view, text.replace('line 3\n', 'line 3\n\nsomebody wrote\n\nthese\n'), container)
  await expect.poll(isOnTop).toBe(true)
  view.destroy()
})
