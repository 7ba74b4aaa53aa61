/*
 * Runs keys against small documents: each case gives the Markdown before, the keys, and the
 * Markdown expected after, with `|` for the caret. A typed `x` or a deletion shows where the caret
 * or selection had come to.
 */
import { afterEach, describe } from 'vitest'
import { testKeys } from '../../test/support/cases'
import { unmountAll } from '../../test/support/editor'

afterEach(unmountAll)

describe('who comes from outside stands at the first or last letter that is seen', () => {
  testKeys([
    ['one|\n\n## two', '{ArrowRight}x', 'one\n\n## x|two'],
    ['one\n\n---\n\n|two', '{ArrowLeft}x', 'onex|\n\n---\n\ntwo'],
    ['one|\n\n---\n\ntwo', '{ArrowRight}x', 'one\n\n---\n\nx|two'],
    ['one|\n\n```js\ntwo\n```', '{ArrowRight}x', 'one\n\n```js\nx|two\n```'],
    ['---\n\n|two', '{ArrowUp}x', 'x|\n\n---\n\ntwo'],
    ['***\n\ntwo|', '{Control>}{Home}{/Control}x', 'x|\n\n***\n\ntwo'],
    ['***\n\ntwo', 'x', '***\n\nx|two'],
    ['## Title|', '{Home}{Backspace}', '|Title'],
  ])
})

describe('a block that is drawn is marked whole or not at all', () => {
  // Delete makes the extent visible: from `o|ne` both `ne` and the whole drawn block go, while
  // `two` stays.
  const DOWN = '{Shift>}{ArrowDown}{/Shift}{Delete}'
  const UP = '{Shift>}{ArrowUp}{/Shift}{Delete}'
  testKeys([
    ['o|ne\n\n<!-- note -->\n\ntwo', DOWN, 'o|\n\ntwo'],
    ['o|ne\n\n$$\nx\n$$\n\ntwo', DOWN, 'o|\n\ntwo'],
    ['one\n\n<!-- note -->\n\nt|wo', UP, 'one\n\n|wo'],
    ['one|\n\n<!-- note -->\n\ntwo', '{Shift>}{ArrowRight}{/Shift}{Delete}', 'one|\n\ntwo'],
  ])
})

describe('a selection that has come to an end of the document stays there', () => {
  // Five presses reach the start of `one`; the other four must leave the focus there.
  testKeys([['- [ ] one\n\nt|wo', '{Shift>}{ArrowLeft>9/}{/Shift}x', 'x|wo']])
})
