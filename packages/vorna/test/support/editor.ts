/**
 * An engine in a real page, driven as a user would:
 *
 *     const editor = mount('some **bo|ld** text')
 *     await editor.press('x{ArrowRight}')
 *     expect(editor.marked()).toBe('some **boxl|d** text')
 *
 * The caret is a "|" in the Markdown; two of them are a selection. Texts that hold one of their own take
 * another character.
 */
import { isEqual } from 'es-toolkit'
import { cdp, userEvent } from 'vitest/browser'
import { Vorna } from '../../src'
import '../../src/style/index.css'
import { getTextContent, PREVIEW_CLASSES } from '../../src/selection/dom'
import type { IBlockState, ILineColumn, IVornaOptions } from '../../src/types'

export interface IMountOptions extends Partial<IVornaOptions> {
  caret?: string
}

const mounted = new Set<TestEditor>()

export function mount(text = '|', { caret = '|', ...options }: IMountOptions = {}): TestEditor {
  const editor = new TestEditor(text, caret, options)
  mounted.add(editor)
  return editor
}

/** For `afterEach`. */
export function unmountAll() {
  for (const editor of mounted) editor.destroy()
  mounted.clear()
}

export const nextFrame = () => new Promise<void>((resolve) => requestAnimationFrame(() => resolve()))

export class TestEditor {
  readonly vorna: Vorna
  private readonly host = document.createElement('div')

  constructor(
    text: string,
    readonly caret: string,
    options: Partial<IVornaOptions>,
  ) {
    this.host.style.cssText = 'height: 500px; width: 700px; display: grid;'
    // Without it the page has no active element, and keys go nowhere.
    window.focus()
    const element = document.createElement('div')
    this.host.append(element)
    document.body.append(this.host)
    const [before = '', inside, after] = text.split(caret)
    const markdown = text.replaceAll(caret, '')
    this.vorna = new Vorna(element, { markdown, ...options })
    this.vorna.init()
    // The tests run in a frame of the runner's page, and keys go to the frame that has the focus.
    window.focus()
    if (inside === undefined) return
    const anchor = positionAt(before)
    const focus = after === undefined ? anchor : positionAt(before + inside)
    this.vorna.setCursorByOffset({ anchor, focus })
  }

  /** Real keys, as in `userEvent.keyboard`: "a{Enter}", "{Shift>}{ArrowLeft}{/Shift}". */
  async press(keys: string) {
    await userEvent.keyboard(keys)
    await nextFrame()
  }

  /** What an input method does: shows each text in turn at the caret, then commits the last one. */
  async compose(steps: readonly string[], committed = steps.at(-1) ?? '') {
    for (const text of steps) {
      await cdp().send('Input.imeSetComposition', {
        text,
        selectionStart: text.length,
        selectionEnd: text.length,
      })
    }
    await cdp().send('Input.insertText', { text: committed })
    await nextFrame()
  }

  get markdown(): string {
    this.vorna.flush()
    return this.vorna.getMarkdown()
  }

  /** The Markdown without its last line feed, the caret or the selection marked in it. */
  marked(): string {
    const cursor = this.vorna.getCursorOffset()
    const text = this.markdown
    const offsets = cursor ? [offsetOf(text, cursor.anchor), offsetOf(text, cursor.focus)] : []
    const unique = [...new Set(offsets)].sort((a, b) => b - a)
    return unique.reduce((marked, at) => marked.slice(0, at) + this.caret + marked.slice(at), text).replace(/\n$/, '')
  }

  /**
   * What must hold after every edit: the tree, the state and the Markdown read in again are one document, and
   * each element shows its text character for character. The first difference, or null.
   */
  disagreement(): string | null {
    this.vorna.flush()
    const { scrollPage, jsonState } = this.vorna.editor
    if (!scrollPage) return 'no tree'
    const state = this.vorna.getState()
    const tree: IBlockState[] = scrollPage.map((block) => block.getState())
    if (!isEqual(tree, state)) return difference('tree', tree, 'state', state)
    const again = jsonState.markdownToState(this.vorna.getMarkdown())
    if (!isEqual(again, state)) return difference('read again', again, 'state', state)

    let different: string | null = null
    scrollPage.depthFirstTraverse((node) => {
      if (different || !node.isContent() || !node.isDrawn) return
      const shown = getTextContent(node.domNode, PREVIEW_CLASSES)
      if (shown !== node.text) different = difference('element', shown, 'text', node.text)
    })
    return different
  }

  destroy() {
    this.vorna.destroy()
    this.host.remove()
    mounted.delete(this)
  }
}

const difference = (a: string, left: unknown, b: string, right: unknown) =>
  `${a}: ${JSON.stringify(left)}\n${b}: ${JSON.stringify(right)}`

function positionAt(before: string): ILineColumn {
  const lines = before.split('\n')
  return { line: lines.length - 1, ch: lines.at(-1)?.length ?? 0 }
}

function offsetOf(text: string, { line, ch }: ILineColumn): number {
  const before = text.split('\n').slice(0, line)
  return before.reduce((length, { length: own }) => length + own + 1, 0) + ch
}
