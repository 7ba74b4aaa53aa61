/*
 * Mounts an editor on Markdown in which a bar marks the caret, pastes, copies or presses keys in
 * it, and compares the Markdown that comes back, again with the caret. The first tests let the
 * picture be written straight away, as no host stores it or the host answers at once. The group
 * about storing holds the answer back, so that typing, undo or a change of document can come
 * between the placeholder and the final source. The last group clicks a picture first and checks
 * what copy, paste, commands and keys do while it is selected.
 */
import { afterEach, describe, expect, test, vi } from 'vitest'
import { copy, paste } from '../../test/support/clipboard'
import { mount, nextFrame, unmountAll } from '../../test/support/editor'
import { CopyType, type IImageSource, type IVornaOptions } from '../types'

afterEach(unmountAll)

const PICTURE =
  'data:image/png;base64,iVBORw0KGgoAAAANSUhEUgAAAAEAAAABCAYAAAAfFcSJAAAADUlEQVR42mNk+M9QDwADhgGAWjR9awAAAABJRU5ErkJggg=='
/**
 * The file is built from the bytes of PICTURE with the same type, so reading it as a data address
 * gives PICTURE again. The name matters too: a pasted path is taken for this file only if it ends
 * in a.png.
 */
const file = () =>
  new File([Uint8Array.from(atob(PICTURE.split(',')[1] ?? ''), (c) => c.charCodeAt(0))], 'a.png', { type: 'image/png' })

/** A host that answers when it is told to. */
function slowHost() {
  const asked: IImageSource[] = []
  // Both do nothing until the host has been asked, and then settle the latest request alone. A
  // test therefore waits for an entry in `asked` before it answers.
  let answer: (src: string) => void = () => {}
  let fail: (error: Error) => void = () => {}
  const imageAction: IVornaOptions['imageAction'] = (image) => {
    asked.push(image)
    return new Promise((resolve, reject) => {
      answer = resolve
      fail = reject
    })
  }
  // The wrappers look the variables up when they are called. Handing out `answer` itself would
  // pass on the empty function it starts with.
  return { asked, imageAction, answer: (src: string) => answer(src), fail: () => fail(new Error('No room')) }
}

test('a pasted picture stands at the caret', async () => {
  const editor = mount('a|b')
  await paste(editor, { files: [file()] })
  expect(editor.marked()).toBe(`a![](${PICTURE})|b`)
  // Writing the picture is one step of the history, so a single undo brings back both the text and
  // the caret.
  editor.vorna.undo()
  expect(editor.marked()).toBe('a|b')
})

test.each([
  ['{Enter}', `a![](${PICTURE})\n\n|b`],
  ['xy', `a![](${PICTURE})xy|b`],
  ['{ArrowDown}z', `a![](${PICTURE})b\n\ncz|`],
])('it stands where it was pasted when %s follows at once', async (keys, marked) => {
  let answer = (_path: string) => {}
  const clipboardFilePath = () => new Promise<string>((resolve) => (answer = resolve))
  const editor = mount(keys.startsWith('{A') ? 'a|b\n\nc' : 'a|b', { clipboardFilePath })
  // Not awaited: the paste hangs on the file path while the keys change the text and move the
  // caret. The picture must still land between a and b, which the kept selection remembers.
  const pasted = paste(editor, { files: [file()] })
  await editor.press(keys)
  // An empty path names no picture, so the file itself is read as a data address.
  answer('')
  await pasted
  expect(editor.marked()).toBe(marked)
  expect(editor.disagreement()).toBeNull()
})

// These blocks show no pictures, so the reference goes into a new paragraph after the source
// block, under the same parent. For the code inside a list item that parent is the item, hence the
// two spaces of indent expected below.
test.each(['```js\na|\n```', '$$\na|\n$$', '- b\n\n  ```\n  a|\n  ```', '<div>\na|\n</div>'])(
  'below the source it is pasted into: %j',
  async (marked) => {
    const editor = mount(`${marked}\n\nnext`)
    await paste(editor, { files: [file()] })
    const indent = marked.startsWith('-') ? '  ' : ''
    expect(editor.marked()).toBe(`${marked.replace('|', '')}\n\n${indent}![](${PICTURE})|\n\nnext`)
    expect(editor.disagreement()).toBeNull()
    editor.vorna.undo()
    expect(editor.marked()).toBe(`${marked}\n\nnext`)
  },
)

// The state holds a short text in place of the long data, and the data returns when Markdown or
// copied text leaves the engine. The same characters in a code block are no picture and stay in
// the state as they are.
test('a large picture is data in the Markdown alone', async () => {
  const large = `data:image/png;base64,${'A'.repeat(10_000_000)}`
  const editor = mount(`a ![](${large})|\n\n\`\`\`\n${large}\n\`\`\`\n`)
  const { markdown } = editor
  expect(markdown).toContain(`a ![](${large})\n`)
  const [paragraph, code] = editor.vorna.getState()
  expect(paragraph).toMatchObject({ text: expect.stringMatching(/^.{20,90}$/) })
  expect(code).toMatchObject({ text: large })
  await editor.press('b')
  expect(editor.marked()).toContain(`a ![](${large})b|\n`)
  editor.vorna.selectAll()
  expect(copy(editor).text).toBe(`a ![](${large})b`)
  expect(editor.disagreement()).toBeNull()
})

test('with text, a picture is only another look of it', async () => {
  const editor = mount('|')
  await paste(editor, { text: 'cells', files: [file()] })
  expect(editor.marked()).toBe('cells|')
})

test('a picture that was selected in a page keeps its address', async () => {
  const editor = mount('a|b')
  await paste(editor, { html: '<img src="https://a.b/c.png" alt="c">' })
  expect(editor.marked()).toBe('a![c](https://a.b/c.png)|b')
})

test('a file that was copied in a folder is named by its path', async () => {
  // Both name /x y/a.png: the second loses its line break and is decoded from its address first.
  // The space is then encoded again for the Markdown.
  for (const text of ['/x y/a.png', 'file:///x%20y/a.png\n']) {
    const editor = mount('|')
    await paste(editor, { text, files: [file()] })
    expect(editor.marked()).toBe('![](/x%20y/a.png)|')
  }
})

test('pictures that a text brings along are stored too', async () => {
  const editor = mount('|', { imageAction: async ({ alt }) => `my pictures/${alt}.png` })
  // Only the source that is embedded data goes to the host. The web address is left as it is, and
  // the space in the host's answer is encoded.
  await paste(editor, { text: 'x', html: `<p>x <img src="${PICTURE}" alt="a"> <img src="https://b.c/d.png"></p>` })
  expect(editor.marked()).toBe('x ![a](my%20pictures/a.png) ![](https://b.c/d.png)|')
})

test('the path of a copied picture goes before everything', async () => {
  // Brackets and the number sign are encoded as well, since they mean something in a Markdown
  // target or an address. The extension counts in capitals too.
  const editor = mount('|', { clipboardFilePath: async () => '/a b/(c)#1.PNG' })
  await paste(editor, { text: 'c.png' })
  expect(editor.marked()).toBe('![](/a%20b/%28c%29%231.PNG)|')
})

describe('while the host stores a picture', () => {
  const start = async (before = 'a|b') => {
    const host = slowHost()
    const editor = mount(before, { imageAction: host.imageAction })
    const pasted = paste(editor, { files: [file()] })
    // The placeholder is written just before the host is asked, so from here on it stands in the
    // text.
    await expect.poll(() => host.asked).toHaveLength(1)
    const end = async (answer: () => void) => {
      answer()
      await pasted
      expect(editor.disagreement()).toBeNull()
      // Nothing is pending any more that could be translated on the way out, so the undo entries
      // themselves must have been rewritten.
      expect(JSON.stringify(editor.vorna.getHistory())).not.toContain('loading-')
    }
    return { host, editor, end }
  }

  test('its place is held, and nobody outside learns of that', async () => {
    const { host, editor, end } = await start()
    // The state shows the placeholder, while the Markdown in the next check already names the
    // given picture.
    expect(editor.vorna.getState()).toMatchObject([{ text: expect.stringMatching(/^a!\[loading-vn-\d+\]\(data/) }])
    expect(editor.markdown).toBe(`a![](${PICTURE})b\n`)
    expect(editor.vorna.domNode.querySelector('.vn-image-uploading')).not.toBeNull()
    await end(() => host.answer('images/a 1.png'))
    expect(editor.marked()).toBe('a![](images/a%201.png)|b')
    // The final source is put in without being recorded. Undo thus removes the whole picture
    // instead of going back to the placeholder.
    editor.vorna.undo()
    expect(editor.marked()).toBe('a|b')
    editor.vorna.redo()
    expect(editor.marked()).toBe('a![](images/a%201.png)|b')
  })

  test.each([
    ['an empty answer', (host: ReturnType<typeof slowHost>) => host.answer('')],
    ['a failure', (host: ReturnType<typeof slowHost>) => host.fail()],
  ])('%s leaves the given picture', async (_name, answer) => {
    const { host, editor, end } = await start()
    await end(() => answer(host))
    expect(editor.marked()).toBe(`a![](${PICTURE})|b`)
  })

  test('typing goes on, and the caret is left alone', async () => {
    const { host, editor, end } = await start()
    await editor.press('xy')
    // The caret stands behind the placeholder, so it moves by the difference in length and stays
    // after the y.
    await end(() => host.answer('c.png'))
    expect(editor.marked()).toBe('a![](c.png)xy|b')
    // A slow machine types it in two steps.
    while (/x/.test(editor.marked())) editor.vorna.undo()
    expect(editor.marked()).toBe('a![](c.png)|b')
    editor.vorna.undo()
    expect(editor.marked()).toBe('a|b')
    editor.vorna.redo()
    editor.vorna.redo()
    expect(editor.marked()).toBe('a![](c.png)xy|b')
  })

  test('a document that is only followed is left alone', async () => {
    const { host, editor, end } = await start()
    const { vorna } = editor
    const changes = vi.fn()
    vorna.domNode.inert = true
    vorna.on('json-change', changes)
    const ended = end(() => host.answer('c.png'))
    await new Promise((resolve) => setTimeout(resolve, 30))
    expect(changes).not.toHaveBeenCalled()
    // The upload looks at `inert` again only when the selection changes. It has to be cleared
    // before the caret is set, or the wait would go on.
    vorna.domNode.inert = false
    vorna.editor.scrollPage?.firstContentInDescendant()?.setCursor(0, 0)
    await ended
    expect(editor.markdown).toBe('a![](c.png)b\n')
  })

  test('undone, it stays away, and comes back stored', async () => {
    const { host, editor, end } = await start()
    // The placeholder is now in the redo entry alone, and the answer has to be written there.
    editor.vorna.undo()
    await end(() => host.answer('c.png'))
    expect(editor.marked()).toBe('a|b')
    editor.vorna.redo()
    expect(editor.markdown).toBe('a![](c.png)b\n')
  })

  test('its own document gets it, though another one is shown', async () => {
    const host = slowHost()
    let shown = 'one'
    const editor = mount('a|b', { imageAction: host.imageAction, documentId: () => shown })
    const { vorna } = editor
    const pasted = paste(editor, { files: [file()] })
    await expect.poll(() => host.asked).toHaveLength(1)
    // Taken while the upload is pending, so this copy names the given picture and not the
    // placeholder. That is why `replaceIn` has to exchange the given reference as well.
    let document = { markdown: vorna.getMarkdown(), history: vorna.getHistory() }
    vorna.on('image-stored', ({ documentId, replaceIn }) => {
      expect(documentId).toBe('one')
      document = { ...document, ...replaceIn(document) }
    })
    // The upload compares the document's id with the one it began with. The change must come
    // before the answer for the event to be raised.
    shown = 'two'
    vorna.setContent('other')
    host.answer('c.png')
    await pasted
    expect(editor.markdown).toBe('other\n')
    expect(document.markdown).toBe('a![](c.png)b\n')
    vorna.setContent(document.markdown)
    vorna.setHistory(document.history)
    vorna.undo()
    expect(editor.markdown).toBe('ab\n')
    vorna.redo()
    expect(editor.markdown).toBe('a![](c.png)b\n')
  })

  test('another document gets nothing of it, and the first one is taken up again', async () => {
    const { host, editor, end } = await start()
    const { vorna } = editor
    // Without a `documentId` the engine cannot tell that the document has changed, and raises no
    // event. The cloned history is out of its reach, so the picture comes back with its given
    // source.
    const [markdown, history] = [vorna.getMarkdown(), structuredClone(vorna.getHistory())]
    vorna.setContent('other')
    await end(() => host.answer('c.png'))
    expect(editor.markdown).toBe('other\n')
    vorna.setContent(markdown)
    vorna.setHistory(history)
    vorna.undo()
    expect(editor.markdown).toBe('ab\n')
    vorna.redo()
    expect(editor.markdown).toBe(`a![](${PICTURE})b\n`)
  })
})

describe('a selected picture', () => {
  const select = async (text: string) => {
    const editor = mount(text)
    // The image element appears only once the picture has loaded, and there is nothing to click
    // before that.
    await expect.poll(() => editor.vorna.domNode.querySelector('.vn-inline-image img')).not.toBeNull()
    editor.vorna.domNode.querySelector<HTMLElement>('.vn-inline-image img')?.click()
    await nextFrame()
    return editor
  }

  test('is copied as it is written, and pasted back as that', async () => {
    const source = `<img src="${PICTURE}" width="40" />`
    const editor = await select(`a ${source}\n\nb`)
    const copied = copy(editor)
    expect(copied).toEqual({ text: source, html: source })
    const { clipboard } = editor.vorna.editor
    // Set by hand, because the clipboard's own copy command puts the type back to normal before it
    // returns. The handed over code wins over the selected picture.
    Object.assign(clipboard, { copyType: CopyType.COPY_CODE_CONTENT, copyInfo: 'let a' })
    expect(copy(editor).text).toBe('let a')
    clipboard.copyType = CopyType.COPY_AS_RICH
    expect(copy(editor)).toEqual({ text: source, html: `<img src="${PICTURE}" width="40">` })
    clipboard.copyType = CopyType.NORMAL
    editor.vorna.editor.scrollPage?.lastContentInDescendant()?.setCursor(1, 1)
    // With the picture still selected, the paste would replace it instead of going to the caret
    // behind b.
    editor.vorna.editor.selection.clearImage()
    await paste(editor, copied)
    expect(editor.markdown).toBe(`a ${source}\n\nb${source}\n`)
  })

  test('leaves the caret behind it when something else takes the focus for a while', async () => {
    const editor = await select(`one\n\na![](${PICTURE})b`)
    editor.vorna.blur(true, true)
    expect(editor.vorna.editor.selection.image).toBeNull()
    editor.vorna.focus()
    expect(editor.marked()).toBe(`one\n\na![](${PICTURE})|b`)
  })

  test('is cut, and taken back', async () => {
    const editor = await select(`a![](${PICTURE})b`)
    expect(copy(editor, 'cut').text).toBe(`![](${PICTURE})`)
    expect(editor.marked()).toBe('a|b')
    editor.vorna.undo()
    expect(editor.markdown).toBe(`a![](${PICTURE})b\n`)
  })

  test('is replaced by a pasted one, which is selected', async () => {
    const editor = await select(`a![old](${PICTURE} "t")b`)
    // The old alternative text and the title go, as they described another picture. The new one
    // starts at offset 1, right after the a.
    await paste(editor, { files: [file()] })
    expect(editor.markdown).toBe(`a![](${PICTURE})b\n`)
    expect(editor.vorna.editor.selection.image?.token.range.start).toBe(1)
  })

  test('is replaced by text', async () => {
    const editor = await select(`one\n\na![](${PICTURE})b`)
    await paste(editor, { text: 'words' })
    expect(editor.marked()).toBe('one\n\nawords|b')
  })

  test('takes the place of the caret for commands', async () => {
    const editor = await select(`one\n\na![](${PICTURE})b`)
    // Neither format has an effect on a selected picture, whereas a link is put around it.
    for (const type of ['strong', 'inline_code']) editor.vorna.format(type)
    expect(editor.markdown).toBe(`one\n\na![](${PICTURE})b\n`)
    editor.vorna.format('link')
    expect(editor.markdown).toBe(`one\n\na[![](${PICTURE})]()b\n`)
    editor.vorna.undo()
    // Selected anew after the undo, so that the heading is applied to the paragraph of the picture
    // and not to the first one.
    editor.vorna.domNode.querySelector<HTMLElement>('.vn-inline-image img')?.click()
    editor.vorna.updateParagraph('heading 2')
    expect(editor.markdown).toBe(`one\n\n## a![](${PICTURE})b\n`)
  })

  test('hears no keys that are meant for other fields', async () => {
    const editor = await select(`a![](${PICTURE})b`)
    const field = document.createElement('input')
    document.body.append(field)
    field.focus()
    // The Backspace must take the b from the field and leave the selected picture alone.
    await editor.press('a b{Backspace}')
    expect(field.value).toBe('a ')
    field.remove()
    expect(editor.markdown).toBe(`a![](${PICTURE})b\n`)
  })

  test('is not removed in suggest mode', async () => {
    const editor = await select(`a![](${PICTURE})b`)
    const refused: string[] = []
    editor.vorna.on('suggest-blocked', (reason) => refused.push(reason))
    editor.vorna.setSuggestMode('AB')
    editor.vorna.domNode.focus()
    await editor.press('{Delete}')
    // The key is answered by one refusal, and the text stays as it was.
    expect(refused).toEqual(['structure'])
    expect(editor.markdown).toBe(`a![](${PICTURE})b\n`)
  })
})
