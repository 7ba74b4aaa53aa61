/*
 * Presses keys, inserts text and composes over selections that span blocks, and compares the text
 * and the caret that are left. Where undo is tested, one step must bring back both blocks, so the
 * cut and what replaces it have to share that step.
 */
import { afterEach, describe, expect, test } from 'vitest'
import { cdp } from 'vitest/browser'
import { testKeys } from '../../test/support/cases'
import { mount, nextFrame, unmountAll } from '../../test/support/editor'

afterEach(unmountAll)

describe('keys over several blocks', () => {
  // In the row with F6, the four keys before Backspace must leave the selection alone, or a|d
  // would not come out.
  testKeys([
    ['a|b\n\nc|d', 'x', 'ax|d'],
    ['a|b\n\nc|d', ' ', 'a |d'],
    ['a|b\n\nc|d', '*', 'a*|d'],
    ['a|b\n\nc|d', '{Enter}', 'a\n\n|d'],
    ['- a|b\n\nc|d', '{Enter}', '- a\n- |d'],
    ['a|b\n\nc|d', '{Shift>}{Enter}{/Shift}', 'a|d'],
    ['a|b\n\nc|d', '{F6}{Insert}{Tab}{Escape}{Backspace}', 'a|d'],
    ['a|b\n\nc|d', '{Alt>}y{/Alt}{Delete}', 'a|d'],
    ['a|b\n\nc|d', '{Home}', 'ab\n\n|cd'],
    ['a|b\n\nc|d', '{End}', 'ab\n\ncd|'],
    ['a|b\n\nc|d', '{Control>}{Delete}{/Control}', 'a|d'],
    ['a|b\n\nc|d', '{Shift>}{End}{/Shift}{Delete}', 'a|'],
    ['a|b\n\nc|d', '{ArrowRight}', 'ab\n\nc|d'],
  ])

  // Items move in order: b goes into a first, then c and d follow. In the last row a has no item
  // before it, so b stays too.
  testKeys([
    ['- a\n- b|\n- c\n- |d\n- e', '{Tab}', '- a\n  - b|\n  - c\n  - |d\n- e'],
    ['- a\n  - b|\n  - |d\n- e', '{Shift>}{Tab}{/Shift}', '- a\n- b|\n- |d\n- e'],
    ['- |a\n- b|', '{Tab}', '- |a\n- b|'],
  ])

  test('a letter and what it replaces are one step', async () => {
    const editor = mount('a|b\n\nc|d')
    // The second round types over the selection that undo brought back.
    for (const key of ['x', ' ']) {
      await editor.press(key)
      expect(editor.markdown).toBe(`a${key}d\n`)
      editor.vorna.undo()
      expect(editor.marked()).toBe('a|b\n\nc|d')
    }
  })

  test('text comes without keys too', async () => {
    const editor = mount('a|b\n\nc|d')
    // No keydown comes with this, so the replacing falls to beforeinput.
    await cdp().send('Input.insertText', { text: '汉字' })
    await nextFrame()
    expect(editor.marked()).toBe('a汉字|d')
    editor.vorna.undo()
    expect(editor.markdown).toBe('ab\n\ncd\n')
  })

  test('an input method composes where the selection was', async () => {
    const editor = mount('a|b\n\nc|d')
    await editor.compose(['n', 'ni', '你'])
    expect(editor.marked()).toBe('a你|d')
    expect(editor.disagreement()).toBeNull()
    editor.vorna.undo()
    expect(editor.markdown).toBe('ab\n\ncd\n')
    expect(editor.disagreement()).toBeNull()
  })
})
