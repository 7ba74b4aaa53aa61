/*
 * Checks what a deletion across several blocks leaves behind, where the caret ends up, and what
 * becomes of the items around the gap. Each row holds the markdown with the selection between two
 * bars, the keys to press, and the markdown expected afterwards with the caret as one bar.
 */
import { afterEach, describe } from 'vitest'
import { testKeys } from '../../test/support/cases'
import { unmountAll } from '../../test/support/editor'

afterEach(unmountAll)

describe('Delete over several blocks', () => {
  // Rows with an "x" after the deletion show that the remaining place takes text. In the row with
  // "1. a|b", the second item goes: its "d" joins "a", its inner list moves under the first item,
  // and the item after it is renumbered from 3 to 2.
  testKeys([
    ['a|b\n\nc\n\nd|e', '{Delete}', 'a|e'],
    ['a|b\n\nc\n\nd|e', '{Control>}{Backspace}{/Control}', 'a|e'],
    ['|ab\n\ncd|', '{Delete}', '|'],
    ['# a|b\n\n> c\n\n- d\n- e|f', '{Delete}', '# a|f'],
    ['> a|b\n>\n> c\n\nd|e\n\nf', '{Delete}', '> a|e\n\nf'],
    ['- a|b\n- c\n\nd|e', '{Delete}', '- a|e'],
    ['a|b\n\n- c\n- d|e\n- f', '{Delete}', 'a|e\n\n- f'],
    ['- a|\n- b\n\nc\n\n- d|e\n- f', '{Delete}', '- a|e\n- f'],
    // What was inside an item that has gone goes on in the one before it.
    ['- a|b\n- c\n  - d|e\n  - f\n- g', '{Delete}', '- a|e\n  - f\n- g'],
    ['1. a|b\n2. c|d\n   - e\n3. f', '{Delete}', '1. a|d\n   - e\n2. f'],
    ['- a|b\n- c|\n  - d\n- e', '{Delete}', '- a|\n  - d\n- e'],
    ['a|b\n\n- c|d\n  - e\n- f', '{Delete}', 'a|d\n\n- e\n- f'],
    ['- [ ] a|b\n- [x] c|d\n  - [ ] e', '{Delete}', '- [ ] a|d\n  - [ ] e'],
    ['- a\n- |b\n- c|\n  - d\n- e', '{Delete}x', '- a\n- x|\n  - d\n- e'],
    ['- |a\n  - b|\n    - c\n  - d', '{Delete}x', '- x|\n  - c\n  - d'],
    ['|a\n\n- b|\n  - c\n- d', '{Delete}x', 'x|\n\n- c\n- d'],
    ['- a\n- b|\n\nc|\n\n- d', '{Delete}', '- a\n- b|\n- d'],
    ['a|b\n\n```js\nc\nd|e\n\nf\n```', '{Delete}', 'a|e\n\nf'],
    ['```js\na|b\n```\n\nc|d', '{Delete}', '```js\na|d\n```'],
    ['```j|s\na\nb|c\n```', '{Delete}', '```j\n|c\n```'],
    ['# a|b\n\nc|d\ne', '{Delete}', '# a|d\n\ne'],
    ['|ab\n\nc|- d\n\ne', '{Delete}', '- |d\n\ne'],
    // A list that goes leaves the others as loose as they are.
    [
      '- a\n\n- b\n\n> - c|',
      '{Shift>}{Enter}{Enter}{/Shift}d{Shift>}{ArrowUp}{ArrowUp}{/Shift}{Delete}',
      '- a\n\n- b|',
    ],
  ])
})
