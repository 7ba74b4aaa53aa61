import { afterEach, describe } from 'vitest'
import { testKeys } from '../../../test/support/cases'
import { unmountAll } from '../../../test/support/editor'

afterEach(unmountAll)

describe('Enter', () => {
  testKeys([
    // Splitting
    ['- foo|bar', '{Enter}', '- foo\n- |bar'],
    ['- foo|bar\n- c', '{Enter}', '- foo\n- |bar\n- c'],
    ['- [x] foo|bar', '{Enter}', '- [x] foo\n- [ ] |bar'],
    ['1. a|', '{Enter}', '1. a\n2. |'],
    ['- [x] |a', '{Enter}', '- [ ] \n- [x] |a'],
    ['- a\n\n  b|c', '{Enter}', '- a\n\n  b\n\n  |c'],
    // Leaving
    ['- a|', '{Enter}{Enter}', '- a\n\n|'],
    ['- |', '{Enter}', '|'],
    ['- |\n- b', '{Enter}', '|\n\n- b'],
    ['3. a\n4. |\n5. c', '{Enter}', '3. a\n\n|\n\n4. c'],
    ['- a\n  - b|', '{Enter}{Enter}', '- a\n\n  - b\n\n  |'],
    ['- a\n  - b|\n- z', '{Enter}{Enter}{Enter}c', '- a\n  - b\n- c|\n- z'],
    // A break that is written with spaces
    ['|', '* * *{Enter}a', '* * *\n\na|'],
    ['a\n\n|b', '* * *{Enter}', 'a\n\n* * *\n\n|b'],
    // An empty paragraph among others opens an item with what follows it.
    ['- a|\n\n  c', '{Enter}{Enter}', '- a\n\n- |c'],
  ])
})

describe('Backspace at the start', () => {
  testKeys([
    ['- |a', '{Backspace}', '|a'],
    ['- |a\n- b', '{Backspace}', '|a\n\n- b'],
    ['- a\n\n- |b', '{Backspace}', '- a\n\n  |b'],
    ['- a\n\n- b\n\n  |c', '{Backspace}', '- a\n\n- b|c'],
    ['- a\n  - |b', '{Backspace}', '- a\n\n  |b'],
    ['- a\n- b|\n- c', '{Enter}{Backspace}{Backspace}', '- a\n- b|\n- c'],
    // Behind a task's box a marker is text.
    ['- [ ] a\n- [ ] |- b', '{Backspace}', '- [ ] a\n\n  |\\- b'],
    ['- |a\n\n  - b\n\n- c', '{Backspace}', '|a\n\n- b\n\n- c'],
    ['- [x] |a\n- [ ] b', '{Backspace}', '|a\n\n- [ ] b'],
    // Lists that the last paragraph between them kept apart become one.
    ['- a\n\n|b\n\n- c', '{Backspace}', '- a|b\n- c'],
  ])
})

describe('Tab and Shift+Tab', () => {
  testKeys([
    ['- a\n- |b', '{Tab}', '- a\n  - |b'],
    ['- a\n  - |b', '{Shift>}{Tab}{/Shift}', '- a\n- |b'],
    ['- a\n  - b\n- c|d', '{Tab}', '- a\n  - b\n  - c|d'],
    ['1. a\n2. |b', '{Tab}', '1. a\n   1. |b'],
    ['- a\n  1. b\n- |c', '{Tab}', '- a\n  1. b\n  2. |c'],
    ['- [x] a\n- [ ] b|', '{Tab}', '- [x] a\n  - [ ] b|'],
    ['- a\n  - b\n- c|\n\n  d', '{Tab}', '- a\n\n  - b\n\n  - c|\n\n    d'],
    ['- a|b\n- c', '{Tab}', '- a    |b\n- c'],
    ['- |a', '{Shift>}{Tab}{/Shift}', '- |a'],
    // What stood behind the item comes along.
    ['- a\n  - |b\n  - c\n- d', '{Shift>}{Tab}{/Shift}', '- a\n- |b\n  - c\n- d'],
    ['- a\n\n  - |b\n\n  - c\n\n  d', '{Shift>}{Tab}{/Shift}', '- a\n\n- |b\n\n  - c\n\n  d'],
    ['- a\n  - b\n  - |c\n    - d', '{Shift>}{Tab}{/Shift}', '- a\n  - b\n- |c\n  - d'],
    // A box stays with its words, and none comes to others.
    ['- [x] a\n  1. |b', '{Shift>}{Tab}{/Shift}', '- [x] a\n1. |b'],
    ['- a\n  - [x] |b\n- c', '{Shift>}{Tab}{/Shift}', '- a\n- [x] |b\n- c'],
    ['- a\n- [x] |b\n- c', '{Tab}', '- a\n  - [x] |b\n- c'],
    // Nothing before it in the outer item: it becomes that item's text, and nothing changes its order.
    ['- - |a\n  - b', '{Shift>}{Tab}{/Shift}', '- |a\n  - b'],
    ['- - a\n  - |b', '{Shift>}{Tab}{/Shift}', '- - a\n- |b'],
  ])
})
