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
import { onTestFinished } from 'vitest'
import { cdp, userEvent } from 'vitest/browser'
import { Vorna } from '../../src'
import { LONG } from '../../src/offscreen/longTexts'
import { placeWhenWritten } from '../../src/selection/sourceCursor'
import { DEFAULT_OPTIONS } from '../../src/state/history'
import '../../src/style/index.css'
import type { IBlockState, ILineColumn, IVornaOptions } from '../../src/types'
import { disagreement } from './agree'

/** What a test types without a pause is one undo step, however long a busy machine takes over it. */
DEFAULT_OPTIONS.delay = 3_600_000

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

/** Until the test ends: a short text is drawn as a long one is, only near the caret and the window. */
export function drawInParts() {
  const usual = { ...LONG }
  onTestFinished(() => void Object.assign(LONG, usual))
  Object.assign(LONG, { text: 0, around: 5 })
}

export const nextFrame = () => new Promise<void>((resolve) => requestAnimationFrame(() => resolve()))

/** For `press`: a character or a key such as "Shift+Tab". */
export function keysOf(key: string): string {
  const [name = '', ...held] = key.length > 1 ? key.split('+').reverse() : [key.replace(/[[{]/, '$&$&')]
  const keys = name.length > 2 || held.length > 0 ? `{${name}}` : name
  return held.reduce((all, modifier) => `{${modifier}>}${all}{/${modifier}}`, keys)
}

/** As many as a long block takes to come to rest. */
export async function frames(count = 6) {
  for (let left = count; left > 0; left--) await nextFrame()
}

export function pageOf({ vorna }: TestEditor) {
  const { scrollPage } = vorna.editor
  if (!scrollPage) throw new Error('The engine did not start')
  return scrollPage
}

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
    const text = this.markdown
    const { jsonState } = this.vorna.editor
    const selection = this.vorna.getSelection()
    const write = (states: readonly IBlockState[]) => jsonState.getMarkdownFromState(states)
    const ends = selection ? [selection.anchor, selection.focus] : []
    const places = ends.flatMap((end) => {
      const place = placeWhenWritten(jsonState.state, end, write)
      return place ? offsetOf(text, place) : []
    })
    const unique = [...new Set(places)].sort((a, b) => b - a)
    return unique.reduce((marked, at) => marked.slice(0, at) + this.caret + marked.slice(at), text).replace(/\n$/, '')
  }

  /** What must hold after every edit: see there. */
  disagreement(): string | null {
    return disagreement(this.vorna)
  }

  destroy() {
    this.vorna.destroy()
    this.host.remove()
    mounted.delete(this)
  }
}

function positionAt(before: string): ILineColumn {
  const lines = before.split('\n')
  return { line: lines.length - 1, ch: lines.at(-1)?.length ?? 0 }
}

function offsetOf(text: string, { line, ch }: ILineColumn): number {
  const before = text.split('\n').slice(0, line)
  return before.reduce((length, { length: own }) => length + own + 1, 0) + ch
}
