/*
 * Drives whole editors in a page through the public methods of `Vorna` and through key presses.
 * Tests mount an editor from Markdown with a marked caret or selection, act on it, and compare the
 * marked text, the state or the events with what is expected. Many go there and back, by undo and
 * redo, by leaving a document and returning, or by drawing all anew, because that is where text,
 * selection and history can part. Editors and registered tools are dropped after each test.
 */
import { afterEach, describe, expect, it, vi } from 'vitest'
import { mount, nextFrame, unmountAll } from '../test/support/editor'
import { de, en } from './i18n'
import { Vorna } from './vorna'

afterEach(() => {
  unmountAll()
  // The list belongs to the class, so a tool registered in one test would turn up in the editors
  // of the next.
  Vorna.plugins.length = 0
})

describe('the container', () => {
  it('takes the place and the attributes of the host element', () => {
    const host = document.createElement('div')
    host.id = 'place'
    host.className = 'editor-component'
    document.body.append(host)
    const vorna = new Vorna(host, { codeFontSize: 14 })
    const { domNode } = vorna
    // The id now leads to the container, so it has taken over the attributes of the host and its
    // place in the page.
    expect(document.getElementById('place')).toBe(domNode)
    expect(domNode.className).toBe('editor-component vn-show-quick-insert-hint vn-editor')
    expect(domNode.style.getPropertyValue('--vn-font-size')).toBe('16px')
    expect(domNode.style.getPropertyValue('--vn-code-font-size')).toBe('14px')
    // An option that was not given sets no property at all, unlike the font size, which has a
    // default.
    expect(domNode.style.getPropertyValue('--vn-font-family')).toBe('')
    vorna.init()
    // The container is kept and brought up to date: the class of the hint goes, the one from the
    // host stays.
    vorna.setOptions({ fontSize: 18, hideQuickInsertHint: true, spellcheckEnabled: true })
    expect(domNode.className).toBe('editor-component vn-editor')
    expect(domNode.style.getPropertyValue('--vn-font-size')).toBe('18px')
    expect(domNode.style.getPropertyValue('--vn-line-height')).toBe('1.6')
    expect(domNode.getAttribute('spellcheck')).toBe('true')
    vorna.destroy()
    expect(domNode.isConnected).toBe(false)
  })
})

describe('whole documents', () => {
  it('replaces one as a single undo step on top of the earlier ones', async () => {
    const editor = mount('one|\n\ntwo')
    const { vorna } = editor
    await editor.press('x')
    expect(vorna.replaceContent('# other\n\n- a\n- b')).toBe(true)
    // The same content again changes nothing and says so. It adds no undo step either, or the
    // first undo below would not lead back to "onex".
    expect(vorna.replaceContent(vorna.getState())).toBe(false)
    expect(editor.markdown).toBe('# other\n\n- a\n- b\n')
    expect(editor.disagreement()).toBeNull()
    vorna.undo()
    expect(editor.marked()).toBe('onex|\n\ntwo')
    vorna.undo()
    expect(editor.marked()).toBe('one|\n\ntwo')
    vorna.redo()
    vorna.redo()
    expect(editor.markdown).toBe('# other\n\n- a\n- b\n')
    expect(editor.disagreement()).toBeNull()
  })

  // The caret is marked with another sign here because the table needs the pipes. The first case
  // has its selection from the markers and nothing left to select; the second selects the table by
  // its block.
  it.each([
    ['text of several blocks was', 'o^ne\n\ntw^o', () => {}, 'ox^o'],
    [
      'cells were',
      'one\n\n| a   |\n| --- |\n| c   |',
      ({ editor }: Vorna) => {
        const table = editor.scrollPage?.find(1)
        if (table?.is('table')) editor.selection.table.selectTable(table)
      },
      'one\n\n| x^a  |\n| --- |\n| c   |',
    ],
  ])('takes the next letter where %s selected when all is drawn anew', async (_, markdown, select, expected) => {
    // Two ways to have all drawn anew: a forced option when nothing is added, and new content that
    // ends in one more block. Either way the letter has to land where the old selection was,
    // although the elements are new.
    for (const more of ['', '\n\nlast']) {
      const editor = mount(markdown, { caret: '^' })
      select(editor.vorna)
      if (more) editor.vorna.replaceContent(editor.markdown + more)
      else editor.vorna.setOptions({ codeBlockLineNumbers: true }, true)
      await editor.press('x')
      expect(editor.marked()).toBe(expected + more)
      editor.destroy()
    }
  })

  it('leaves the reader where he is when all is drawn anew, though the host follows the caret', () => {
    const { vorna } = mount(`|first\n\n${'text\n\n'.repeat(100)}`)
    const { domNode } = vorna
    // A low container makes the hundred paragraphs scroll.
    Object.assign(domNode.style, { height: '100px', overflowY: 'auto' })
    domNode.scrollTop = 500
    // A host that jumps to the top at each change of the selection. Setting the selection again
    // after drawing must not end there.
    vorna.on('selection-change', () => domNode.scrollTo(0, 0))
    vorna.setOptions({ mermaidTheme: 'dark' }, true)
    // With a precision of 0 the position may differ by less than half a pixel.
    expect(domNode.scrollTop).toBeCloseTo(500, 0)
  })

  it('keeps a keystroke that a forced new reading overtakes, and leads undo past it', async () => {
    const editor = mount('text[^a]|\n\n[^a]: note')
    const { vorna } = editor
    await editor.press('x')
    // Read anew right after the key press. One undo has to go past this reading to the text before
    // the "x".
    vorna.setOptions({ superSubScript: false }, true)
    vorna.undo()
    expect(editor.marked()).toBe('text[^a]|\n\n[^a]: note')

    const content = vorna.editor.scrollPage?.firstContentInDescendant()
    // Written straight into the block, with the forced reading in the same turn, so the letter has
    // had no time to be recorded by itself.
    if (content) content.text += 'y'
    vorna.setOptions({ footnote: true }, true)
    // The second paragraph has become a footnote, so the undo that follows has to cross a change
    // of structure as well as the letter.
    expect(vorna.getState()[1]?.name).toBe('footnote')
    vorna.undo()
    expect(editor.markdown).toBe('text[^a]\n\n[^a]: note\n')
    expect(editor.disagreement()).toBeNull()
  })

  // The heading shows its text, so the caret goes behind the number sign. The HTML block shows its
  // result instead of its source, so the caret goes on to the paragraph after it.
  it.each([
    ['# a\n\nb', '# |a\n\nb'],
    ['<p>a</p>\n\nb', '<p>a</p>\n\n|b'],
  ])('begins at the first text that shows as such: %j', (markdown, expected) => {
    const editor = mount('')
    editor.vorna.setContent(markdown)
    editor.vorna.focus()
    expect(editor.marked()).toBe(expected)
  })

  it('gives each document its own undo history', async () => {
    const editor = mount('one|')
    const { vorna } = editor
    await editor.press('x')
    // A copy, which later steps of the editor cannot change.
    const history = structuredClone(vorna.getHistory())
    vorna.setContent('two')
    // There is nothing to undo: the steps of "one" would not fit this text.
    vorna.undo()
    expect(editor.markdown).toBe('two\n')
    // First the text, then its history. `setContent` starts an empty history, so the other order
    // would lose the steps, and they fit only the text they were recorded on.
    vorna.setContent('onex')
    vorna.setHistory(history)
    vorna.undo()
    expect(editor.markdown).toBe('one\n')
  })
})

// Their text says less than the document did.
it.each(['{Enter}{Enter}', '{Enter}```ja', '{Enter}<div', '{Enter}{Enter}x{ArrowDown}y'])(
  'a document that comes back after %s loses nothing to undo and redo',
  async (keys) => {
    // The keys leave behind empty paragraphs or blocks just begun, which the Markdown cannot fully
    // tell.
    const original = 'one|\n\ntwo\n\n- three\n- four\n\nfive'
    const editor = mount(original)
    const { vorna } = editor
    await editor.press(keys)
    // What a host with several documents does: keep text and history, show another document, then
    // put both back in this order.
    const comeBack = () => {
      const markdown = vorna.getMarkdown()
      const history = vorna.getHistory()
      vorna.setContent('other')
      vorna.setContent(markdown)
      vorna.setHistory(history)
    }
    const edited = vorna.getState()
    comeBack()
    expect(vorna.getState()).toEqual(edited)
    // All the way back, which works only if each step still fits the document that returned.
    while (vorna.editor.history.canUndo) vorna.undo()
    expect(editor.markdown).toBe(`${original.replace('|', '')}\n`)
    expect(editor.disagreement()).toBeNull()
    // Now everything lies ahead in the redo steps, and they have to survive the same journey.
    comeBack()
    while (vorna.editor.history.canRedo) vorna.redo()
    expect(vorna.getState()).toEqual(edited)
  },
)

it('a document comes back as it was left, unless its text is to be read in another way', async () => {
  const editor = mount('|one\n\n[^a]: note')
  const { vorna } = editor
  await editor.press('{Enter}')
  // Taken once, while footnotes are off, and used for both returns.
  const [markdown, history] = [vorna.getMarkdown(), vorna.getHistory()]
  const namesAgain = () => {
    vorna.setContent('other')
    vorna.bringBack(markdown, history)
    expect(editor.disagreement()).toBeNull()
    return vorna.getState().map(({ name }) => name)
  }
  // The empty paragraph from the Enter key is still there, although the Markdown alone would not
  // bring it back.
  expect(namesAgain()).toEqual(['paragraph', 'paragraph', 'paragraph'])
  vorna.setOptions({ footnote: true }, true)
  // With footnotes on, the text itself is read: the last paragraph becomes a footnote, and the
  // empty one is gone.
  expect(namesAgain()).toEqual(['paragraph', 'footnote'])
})

describe('suggest mode', () => {
  it('needs one to four letters', () => {
    const { vorna } = mount()
    const changes: Array<string | null> = []
    vorna.on('suggest-mode-change', (initials) => changes.push(initials))
    // Spaces around the letters are dropped and the letters become capitals. `null` ends the mode
    // and counts as accepted; the refused values cause no event, so two changes are heard.
    expect([' ab ', 'abcde', 'a1', '', null].map((initials) => vorna.setSuggestMode(initials))).toEqual([
      true,
      false,
      false,
      false,
      true,
    ])
    expect(changes).toEqual(['AB', null])
  })

  it('refuses keys that cannot be recorded', async () => {
    const editor = mount('on|e\n\ntwo')
    const reasons: string[] = []
    editor.vorna.on('suggest-blocked', (reason) => reasons.push(reason))
    editor.vorna.setSuggestMode('AB')
    // Four of the six keys are refused. Home and End only move the caret, to the two places where
    // Backspace and Delete would join paragraphs.
    await editor.press('{Enter}{Tab}{Home}{Backspace}{End}{Delete}')
    expect(reasons).toEqual(['split-paragraph', 'structure', 'join-paragraph', 'join-paragraph'])
    expect(editor.markdown).toBe('one\n\ntwo\n')
  })

  it('numbers the review marks of the whole document', () => {
    // The numbers run on into the list. A comment right behind a mark gives the initials, up to
    // the colon if there is one; the deletion has none. The caret at the very end still counts as
    // being at the mark.
    const { vorna } = mount('{++one++}{>>AB<<} and {--two--}\n\n- {==three==}{>>CD: why?<<}|')
    expect(vorna.getCriticMarks().map(({ index, kind, initials }) => [index, kind, initials])).toEqual([
      [0, 'addition', 'AB'],
      [1, 'deletion', null],
      [2, 'highlight', 'CD'],
    ])
    expect(vorna.hasCriticAtCursor()).toBe(true)
  })
})

describe('floating tools', () => {
  it('are made once per engine and registration, and end with it', () => {
    const made: object[] = []
    const destroyed = vi.fn()
    class Tool {
      static pluginName = 'tool'
      constructor(
        readonly vorna: Vorna,
        readonly options: Record<string, unknown>,
      ) {
        made.push(this)
      }
      destroy = destroyed
    }
    class Nameless extends Tool {
      static override pluginName = ''
    }
    Vorna.use(Tool, { one: 1 })
    Vorna.use(Tool)
    Vorna.use(Nameless)
    const editor = mount()
    // The same class registered twice makes two tools, and the nameless one is the third.
    expect(made).toHaveLength(3)
    // The names are keys, so the second registration takes the place of the first and an empty
    // name is left out. All three are destroyed nevertheless.
    expect(editor.vorna._uiPlugins).toEqual({ tool: made[1] })
    editor.destroy()
    expect(destroyed).toHaveBeenCalledTimes(3)
  })

  it('take the keys that they capture', async () => {
    const editor = mount('|one\n\ntwo')
    const { ui, eventCenter } = editor.vorna
    // A tool reports itself with this event, `true` when it shows and `false` when it hides.
    const tool = { capturesContentKeydown: true, hide: () => eventCenter.emit('vorna-float', tool, false) }
    eventCenter.emit('vorna-float', tool, true)
    // The arrow key goes to the tool, so the caret stays in the first paragraph; the letter still
    // reaches the text.
    await editor.press('{ArrowDown}x')
    expect(editor.marked()).toBe('x|one\n\ntwo')
    ui.hideAllFloatTools()
    expect(ui.shownFloat.size).toBe(0)
    // With no tool shown the arrow moves the caret again, into the second paragraph.
    await editor.press('{End}{ArrowDown}y')
    expect(editor.marked()).toBe('xone\n\ny|two')
  })
})

it('speaks the host’s language', () => {
  const { vorna } = mount('', { locale: de })
  expect(vorna.i18n.t('Duplicate')).not.toBe('Duplicate')
  // This term reads the same in German, while the one above differs.
  expect(vorna.i18n.t('Flowchart')).toBe('Flowchart')
  vorna.locale(en)
  expect(vorna.i18n.t('Duplicate')).toBe('Duplicate')
})

describe('Select All', () => {
  it('climbs from the text to the document', async () => {
    const editor = mount('He|llo\n\nworld')
    editor.vorna.selectAll()
    expect(editor.marked()).toBe('|Hello|\n\nworld')
    editor.vorna.selectAll()
    expect(editor.marked()).toBe('|Hello\n\nworld|')
  })

  it('takes the new document when the caret was in another', () => {
    const editor = mount('He|llo')
    editor.vorna.setContent('one\n\ntwo')
    // No block of the new document has the caret yet, so there is no first step from text to
    // document.
    editor.vorna.selectAll()
    expect(editor.marked()).toBe('|one\n\ntwo|')
  })

  it('in a table from the cell to the table to the document', async () => {
    // A caret sign that is no pipe, since the pipes belong to the table.
    const editor = mount('before\n\n| a‸  | b   |\n| --- | --- |\n| c   | d   |', { caret: '‸' })
    const { selection } = editor.vorna.editor
    const selected = () => editor.vorna.domNode.querySelectorAll('.vn-table-cell-selected').length
    // One cell, then all four, then a text selection over the whole document. The last step has to
    // take the marks off the cells, and it begins in the paragraph before the table.
    editor.vorna.selectAll()
    expect([selection.type, selected()]).toEqual(['table', 1])
    editor.vorna.selectAll()
    expect([selection.type, selected()]).toEqual(['table', 4])
    editor.vorna.selectAll()
    expect([selection.type, selected()]).toEqual(['text', 0])
    expect(editor.vorna.getSelection()?.anchor.path).toEqual([0, 'text'])
  })
})

it('loses focus, selection and tools when it is blurred', async () => {
  const editor = mount('one|')
  const { vorna } = editor
  expect(vorna.hasFocus()).toBe(true)
  vorna.blur(true, true)
  // The state is looked at one frame later, when the page has followed.
  await nextFrame()
  expect(vorna.hasFocus()).toBe(false)
  expect(document.getSelection()?.rangeCount).toBe(0)
  expect(vorna.domNode.querySelector('.vn-active')).toBeNull()
  // Although the page has no selection left, the editor still knows where its caret was.
  vorna.focus()
  expect(editor.marked()).toBe('one|')
})

it('comes back to what was selected, over several blocks too', () => {
  // Two marks are the ends of a selection: once within a paragraph, once across two.
  for (const text of ['first |para|graph\n\nsecond', 'first |paragraph\n\nsec|ond']) {
    const editor = mount(text)
    editor.vorna.blur(true, true)
    editor.vorna.focus()
    expect(editor.marked()).toBe(text)
  }
})

it('takes the keyboard in a page that does not have it', () => {
  const editor = mount('text')
  const frame = document.body.appendChild(document.createElement('iframe'))
  // The keyboard now belongs to the frame, so focusing the editor has to fetch it from another
  // document.
  frame.contentWindow?.focus()
  expect(editor.vorna.hasFocus()).toBe(false)
  editor.vorna.focus()
  expect(editor.vorna.hasFocus()).toBe(true)
  frame.remove()
})

it('keeps the addresses of a document that moved at undo', async () => {
  const editor = mount('one|\n\n![](a.png) two\n\n    ![](a.png)')
  // The doubled bracket types a single one. This link is written before the addresses move, so it
  // exists only in the undo steps once they are taken back.
  await editor.press('x{Enter}[[n](a.png)')
  editor.vorna.changeAddresses((address) => `../${address}`)
  // The last line is indented code, so its address is plain text and stays.
  const moved = 'one\n\n![](../a.png) two\n\n    ![](a.png)'
  expect(editor.marked()).toBe(moved.replace('one', 'onex\n\n[n](../a.png)|'))
  expect(editor.disagreement()).toBeNull()
  // Undo takes back the typing but not the move: the recorded steps have to carry the new
  // addresses, or the old ones would return.
  while (editor.vorna.getHistory().stack.undo.length > 0) editor.vorna.undo()
  expect(editor.marked()).toBe(moved.replace('one', 'one|'))
  expect(editor.disagreement()).toBeNull()
  while (editor.vorna.getHistory().stack.redo.length > 0) editor.vorna.redo()
  // The link comes back with the moved address, though it was typed with the old one.
  expect(editor.markdown).toContain('onex\n\n[n](../a.png)\n\n![](../a.png) two')
})
