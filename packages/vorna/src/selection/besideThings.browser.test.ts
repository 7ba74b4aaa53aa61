import { afterEach, expect, it } from 'vitest'
import { mount, nextFrame, unmountAll } from '../../test/support/editor'

afterEach(unmountAll)

/** "|" is the caret, before and after. */
it.each([
  // A break as a tag ends a line like any other.
  ['ro|ses<br>red', '{End}x', 'rosesx|<br>red'],
  ['roses<br>r|ed', '{Home}x', 'roses<br>x|red'],
  ['ro|ses<br>red', '{Shift>}{End}{/Shift}x', 'rox|<br>red'],
  ['roses<br>|red', '{ArrowLeft}x', 'rosesx|<br>red'],
  ['roses<br>|red', '{Backspace}', 'roses|red'],
  ['roses<br>| red', '{Delete}', 'roses<br>|red'],
  ['roses  \n|red', '{Backspace}', 'roses|red'],
  // A picture is one thing, also where it begins a line.
  ['one|\n![](a.png) two', '{Delete}', 'one|![](a.png) two'],
  ['one|\n![](a.png) two', '{Shift>}{ArrowRight}{/Shift}x', 'onex|![](a.png) two'],
  ['|![](a.png) two', '{Shift>}{End}{/Shift}x', 'x|'],
  ['<ruby>漢<rt>kan</rt></ruby>| two', '{Delete}', '<ruby>漢<rt>kan</rt></ruby>|two'],
  // A sign and what escapes it go together.
  ['one \\*two\\*|', '{Backspace}', 'one \\*two|'],
  // A format without words waits for others, and goes when none come.
  ['a **b|** c', '{Backspace}x', 'a **x|** c'],
  ['a ***b|*** c', '{Backspace}{End}x', 'a  cx|'],
  ['a [b|](c) d', '{Backspace}x', 'a [x|](c) d'],
  ['a <a name="b">c|</a> d', '{Backspace}{End}x', 'a <a name="b"></a> dx|'],
  ['a [![](b.png)|](c) d', '{Backspace}{Backspace}x', 'a x| d'],
  // What looks bold or italic does so beside other letters too.
  ['the| **(first)** one', '{Delete}', 'the|<strong>(first)</strong> one'],
  ['the |**(first)** one', 'x', 'the x|<strong>(first)</strong> one'],
  ['the _first_| one', 'x', 'the *first*x| one'],
  ['the | one', '_first_x', 'the _first_x| one'],
  ['the **first**| one', '{Backspace}x', 'the **first*x| one'],
  [
    '| a | b |\n| --- | --- |\n| ‸c | d |\n\n## Chapter',
    '{ArrowDown}x',
    '| a   | b   |\n| --- | --- |\n| c   | d   |\n\n## x‸Chapter',
  ],
  // Below a rule that ends the document one writes on.
  ['on|e\n\n***', '{Control>}{End}{/Control}x', 'one\n\n***\n\nx|'],
  // Who goes there by words stays in the last one.
  ['one two|', '{Control>}{ArrowRight}{Backspace}{/Control}x', 'one x|'],
  // Whoever marks only the end of a format has marked no words.
  ['one **two|**', '{Shift>}{End}{/Shift}x', 'one **twox|**'],
  ['one H~|2~', '{Shift>}{ArrowLeft}{/Shift}x', 'one H~x|2~'],
  ['one [two|](three)', '{Shift>}{End}{/Shift}x', 'one [twox|](three)'],
  ['|![](a.png)', '{Shift>}{End}{/Shift}x', 'x|'],
  // Nor is the marker of a heading marked by who marks its words.
  ['## Ch|apter', '{Shift>}{Home}{/Shift}x', '## x|apter'],
  ['a{++new|++}{>>AB: why<<}**bold**', '{Delete}', 'a{++new++}{>>AB: why<<}**|old**'],
  ['|![](a.png) bcd', '{Shift>}{ArrowRight}{ArrowRight}{ArrowRight}{/Shift}x', 'x|cd'],
  ['one  \n|![](a.png)', '{Shift>}{ArrowLeft}{ArrowLeft}{ArrowLeft}{/Shift}x', 'ox|![](a.png)'],
  // A word is what it is with the letters on its other side.
  ["some don'|t", '{Control>}{ArrowLeft}{/Control}', "some |don't"],
  ["some don|'t", '{Control>}{ArrowRight}{/Control}', "some don't|"],
  ['on|e\\\ntwo', '{ArrowDown}', 'one\\\ntw|o'],
  // A selection over several blocks is left from the end that moved last, for a place that is seen.
  ['# one two\n\nthr|ee', '{Control>}{Shift>}{Home}{/Shift}{ArrowRight}{/Control}x', '# onex| two\n\nthree'],
  ['# one\n\ntwo|', '{Shift>}{ArrowUp}{ArrowUp}{/Shift}{ArrowLeft}x', '# x|one\n\ntwo'],
  ['one<br>|', '{Shift>}{End}{End}{/Shift}x', 'one<br>x|'],
  // A tag alone is a line too, though it says nothing.
  ['|', '<a>{Home}{End}x', '<a>x|'],
  ['|', '<a>{Home}{Shift>}{End}{/Shift}x', 'x|'],
  ['one **|two**', '{Shift>}{End}{/Shift}{ArrowDown}x', 'one **two**x|'],
  ['```\n|ab\n```', '{Shift>}{End}{/Shift}{ArrowUp}x', '```\nx|ab\n```'],
  ['o|ne\n\ntwo three', '{Shift>}{ArrowDown}{/Shift}{ArrowDown}x', 'one\n\ntwo threex|'],
  // Only hidden markers lie before the next text.
  ['one **two|**\n\nthree', '{Control>}{Delete}{/Control}', 'one **two**|three'],
  ['one [two|](three)', '{Control>}{Shift>}{ArrowRight}{/Shift}{/Control}x', 'one [twox|](three)'],
  ['one **two|**\n\nthree', '{Shift>}{ArrowDown}{/Shift}{Delete}', 'one **two**|'],
])('%j %s', async (text, keys, expected) => {
  const editor = mount(text, { caret: text.includes('‸') ? '‸' : '|' })
  // Nobody types before the editor knows where the caret is.
  await nextFrame()
  await editor.press(keys)
  expect(editor.marked()).toBe(expected)
})
