/*
 * Mounts a text so long that the editor shows its start before the rest is read, and checks what
 * holds meanwhile and afterwards. The cases work on the same TEXT, in editors of their own. They
 * look either at once, before a frame has passed, or after waiting frame by frame for the end.
 * Whatever is asked of the whole document must give the whole, however little has been read.
 */
import { afterEach, describe, expect, it } from 'vitest'
import { generateText } from '../../test/page/generateText'
import { disagreement } from '../../test/support/agree'
import { mount, nextFrame, unmountAll } from '../../test/support/editor'
import { MarkdownToState } from '../state/markdownToState'
import { ExportMarkdown } from '../state/stateToMarkdown'

afterEach(unmountAll)

/** Ends with a definition that its first line uses. As the engine writes it. */
const TEXT = new ExportMarkdown().generate(
  new MarkdownToState().generate(`See [here][end].\n\n${generateText(400_000)}\n[end]: https://example.com/end\n`),
)

const open = () => {
  const editor = mount(TEXT, { caret: '‸' })
  const { jsonState, scrollPage } = editor.vorna.editor
  if (!scrollPage) throw new Error('There is no tree')
  return { editor, vorna: editor.vorna, jsonState, scrollPage }
}

/**
 * Nothing here bounds the wait: if the end is never reached, only the time limit of the test stops
 * it.
 */
async function untilRead(jsonState: { isRead: boolean }) {
  while (!jsonState.isRead) await nextFrame()
}

describe('a long document', () => {
  it('is shown before it is read to its end, and grows without a word', async () => {
    const { vorna, jsonState, scrollPage } = open()
    expect(jsonState.isRead).toBe(false)
    expect(vorna.domNode.textContent).toContain('A document of some length')
    // Counted from behind the mount, so zero means that reading the rest was not announced as a
    // change.
    let changes = 0
    vorna.on('json-change', () => changes++)
    await untilRead(jsonState)
    expect(disagreement(vorna)).toBeNull()
    expect(vorna.getMarkdown()).toBe(TEXT)
    expect(changes).toBe(0)
    // The definition is the last line, so this first link can have its address only from what was
    // read at the end.
    const link = scrollPage.firstContentInDescendant()?.domNode.querySelector('a')
    expect(link?.getAttribute('href')).toBe('https://example.com/end')
  })

  it('can be typed into meanwhile', async () => {
    const { editor, vorna, jsonState } = open()
    const content = vorna.editor.scrollPage?.firstContentInDescendant()
    content?.setCursor(0, 0, true)
    await editor.press('ab')
    expect(content?.text).toBe('abSee [here][end].')
    await untilRead(jsonState)
    await nextFrame()
    await nextFrame()
    expect(vorna.getMarkdown()).toBe(`ab${TEXT}`)
    expect(disagreement(vorna)).toBeNull()
    // One undo takes back the typing alone: the reading in between must not have become a step.
    vorna.undo()
    expect(vorna.getMarkdown()).toBe(TEXT)
  })

  it.each(['End', 'ArrowDown'])('is not read to its end for %s', (key) => {
    const { vorna, jsonState, scrollPage } = open()
    scrollPage.firstContentInDescendant()?.setCursor(0, 0, true)
    // The listener sits on the document, so the event has to bubble. No frame is awaited before
    // the check, as the reading could go on by itself.
    vorna.domNode.dispatchEvent(new KeyboardEvent('keydown', { key, bubbles: true, cancelable: true }))
    expect(jsonState.isRead).toBe(false)
  })

  it('is whole for everybody who asks', () => {
    // A fresh editor for each question, since the one before may have made its editor read
    // everything.
    expect(open().vorna.getMarkdown()).toBe(TEXT)
    expect(open().vorna.getState().at(-1)).toMatchObject({ text: '[end]: https://example.com/end' })
    expect(open().scrollPage.lastContentInDescendant()?.text).toBe('[end]: https://example.com/end')
    const { vorna, jsonState, scrollPage } = open()
    // The last block read so far is not the last of the document, so stepping on from it must lead
    // into the unread part.
    const last = scrollPage.find(jsonState.stateSoFar.length - 1)?.lastContentInDescendant()
    expect(last?.nextContentInContext()).not.toBeNull()
    vorna.selectAll()
    vorna.selectAll()
    expect(vorna.getSelection()?.focus.block.text).toBe('[end]: https://example.com/end')
  })
})
