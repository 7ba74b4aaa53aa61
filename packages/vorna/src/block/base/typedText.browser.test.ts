import { micromark } from 'micromark'
import { gfm, gfmHtml } from 'micromark-extension-gfm'
import { afterEach, expect, test } from 'vitest'
import { choices } from '../../../test/support/choices'
import { mount, pageOf, unmountAll } from '../../../test/support/editor'

afterEach(unmountAll)

/** What another program shows: each character with its formats. White space has no look. */
function lettersElsewhere(text: string): string[] {
  const html = micromark(text, { extensions: [gfm()], htmlExtensions: [gfmHtml()], allowDangerousHtml: true })
  const open: string[] = []
  const letters: string[] = []
  for (const [part, closing, tag, entity] of html.matchAll(/<(\/?)(\w+)[^>]*>|&(\w+);|[^<&]/gu)) {
    if (closing) open.pop()
    else if (tag) open.push(tag)
    else if (entity || part.trim()) letters.push((entity ?? part) + [...new Set(open)].sort().join())
  }
  return letters
}

const WORDS = ['one', 'two,', '(three)', '50%', 'f(s)', '“ไป”', '中文', '（好）', 'привет', '`co de`', '?']
const FORMATS = [
  ['**', '**'],
  ['*', '*'],
  ['~~', '~~'],
  ['_', '_'],
  ['***', '***'],
  ['[', '](x.y)'],
  ['<u>', '</u>'],
  ['', ''],
] as const
const KEYS = [...'abcдя好  ,.;?-%’…9，', '{Backspace}']

async function play(seed: number) {
  const { below, pick } = choices(seed)
  const phrase = () => {
    const [open, close] = pick(FORMATS)
    return open + Array.from({ length: 1 + below(3) }, () => pick(WORDS)).join(' ') + close
  }
  const editor = mount(`x ${Array.from({ length: 1 + below(5) }, phrase).join(' ')} x`)
  const content = pageOf(editor).firstContentInDescendant()
  if (!content) throw new Error('There is no text')
  for (let word = 0; word < 4; word++) {
    const place = pick(content.seenBetween(2, content.text.length).flatMap(({ start, end }) => [start, end, end - 1]))
    content.setCursor(place, place, true)
    const start = editor.marked()
    let typed = ''
    for (let left = 5; left > 0; left--) {
      const before = lettersElsewhere(content.text)
      const key = pick(KEYS)
      const { offset } = editor.vorna.editor.selection.anchor ?? { offset: 0 }
      // Beside the caret syntax can be seen, and taken away.
      if (key === '{Backspace}' && (offset < 3 || content.seenBetween(offset - 1, offset).length === 0)) continue
      typed += key
      await editor.press(key)
      const after = lettersElsewhere(content.text)
      const note = `Seed ${seed}: ${start} and "${typed}" gave ${editor.marked()}`
      const [fewer, more] = key === '{Backspace}' ? [after, before] : [before, after]
      const differing = more.findIndex((letter, index) => letter !== fewer[index])
      const others = more.length > fewer.length ? more.toSpliced(differing, 1) : more
      expect(others, note).toEqual(fewer)
      expect(editor.disagreement(), note).toBeNull()
    }
  }
  editor.destroy()
}
test.each(Array.from({ length: 25 }, (_, seed) => seed))(
  'what is typed beside and in formats leaves all else as it was, also for another program (%i)',
  play,
)

/** "<strong>" stands for the command. */
test.each([
  // A blank ends bold words, unless they go on.
  ['a **foo|** b', ' {ArrowRight}{ArrowRight}x', 'a **foo**  bx|'],
  ['a **foo|** b', '  c (d', 'a **foo  c (d|** b'],
  ['a ***foo|*** b', ' {Backspace}x', 'a ***foox|*** b'],
  ['a *foo|*', ' {Enter}b', 'a *foo* \n\nb|'],
  ['a **foo|** b', ' <strong>x', 'a **foo** x| b'],
  ['a **|foo** b', ' x', 'a  x|**foo** b'],
  ['a **|\\*foo** b', ' ', 'a  |**\\*foo** b'],
  // They do not wait for whoever has gone elsewhere.
  ['a *foo|*', ' {ArrowLeft}x', 'a *foo*x| '],
  ['a *foo|* b', ' {Control>}{ArrowLeft}{/Control}x', 'a *x|foo*  b'],
  ['a *foo|* b', ' {ArrowLeft}{ArrowRight}x', 'a *foo* x| b'],
  ['a *foo|*', ' {Home}{End}x', 'a *foo* x|'],
  ['|', '**foo bar** baz', '**foo bar** baz|'],
  // So does one that a deletion leaves at their edge.
  ['a **foo b|** c', '{Backspace}{End}', 'a **foo**  c|'],
  ['a **foo b|** c', '{Backspace}{Backspace}d', 'a **food|** c'],
  ['a **|foo bar** b', '{Delete}{Delete}{Delete}{End}', 'a  **bar** b|'],
  ['a **|foo bar** b', '{Delete}{Delete}{Delete}{Delete}{Delete}', 'a **|ar** b'],
  ['a **|b [c](d)** e', '{Delete}{Delete}x', 'a **x|[c](d)** e'],
  ['a ~~|b *c*~~ d', '{Delete}{Delete}x', 'a ~~x|*c*~~ d'],
  ['a **f|** b', '{Backspace}{End}', 'a  b|'],
  ['a **f|** b', '{Backspace}c', 'a **c|** b'],
  ['a _foo-|_ b', ' {Control>}{Backspace}{/Control}', 'a _foo|_ b'],
  // Only this editor reads the first ones.
  ['a *b €|*中', '{Backspace}', 'a *b* |中'],
  ['a *b ~~c~~|* d', ' {End}', 'a *b ~~c~~*  d|'],
  ['|*this* a *b*', '**b** ', '**b** |*this* a *b*'],
  ['|_this_ a', '**b** ', '**b** |_this_ a'],
  ['|_this_ a', 'new ', 'new |_this_ a'],
  ['|_this_ a', 'new', 'new|*this* a'],
  ['a _"_|中', 'c', 'a <em>"</em>c|中'],
  ['a **中文|**文', '(e)', 'a <strong>中文(e)|</strong>文'],
  ['a **中文|**文', ':smile:', 'a **中文:smile:|**文'],
  // Other programs show the stars behind a full stop that a letter follows.
  ['**粗体|**文字', '，', '<strong>粗体，|</strong>文字'],
  ['**粗体|**文字', '，更', '**粗体，更|**文字'],
  ['**粗体|**文字', '， {Backspace}', '<strong>粗体，|</strong>文字'],
  // A bracket goes with the partner that it was given, also beside a format.
  ['a **b**| c', '({Backspace}', 'a **b**| c'],
  ['a **b**| c', '({Delete}', 'a **b**| c'],
  ['[a](b)| c', '[[{Backspace}{Backspace}', '[a](b| c'],
  ['a `b`| c', '(d{Backspace}{Backspace}', 'a `b`| c'],
  // So it does where it makes another block of the line.
  ['##| a', '({Backspace}', '##| a'],
  // Before a link "!" is a sign, and a picture is typed from its beginning.
  ['a |[b](c)', '!', 'a \\!|[b](c)'],
  ['a |[b](c)', '!{Backspace}', 'a |[b](c)'],
  ['a|[b](c)', '! d ', 'a! d |[b](c)'],
  ['a|[b](c)', '! {Backspace}', 'a\\!|[b](c)'],
  ['|', '![[b](c.png) d', '![b](c.png) d|'],
  // What would be read with the syntax beside it stands for itself.
  ['a|', ' ~~b~~~ c', 'a ~~b~~\\~ c|'],
  ['a **b|** c', '* d', 'a **b\\* d|** c'],
  ['a **b|** c', '** d', 'a **b** d| c'],
  ['a **b *c|*** d', '* e', 'a **b *c* e|** d'],
  ['|', '**$5** and **$6** b', '**$5** and **$6** b|'],
  ['a|', ' ~~~b~~~ c', 'a ~~~b~~~ c|'],
  ['a $b$|', '$c$', 'a $b$ $c$|'],
  ['a |$c$', '$b$', 'a $b$| $c$'],
  // What Enter has parted is whole again, with its blanks.
  ['a **b| *c* d**', '{Enter}{Backspace}', 'a **b| *c* d**'],
  ['a **b |c** d', '{Enter}{Backspace}', 'a **b |c** d'],
])('%s and %s', async (text, keys, after) => {
  const editor = mount(text)
  for (const part of keys.split(/(<\w+>)/).filter(Boolean)) {
    if (part.startsWith('<')) editor.vorna.format(part.slice(1, -1))
    else await editor.press(part)
  }
  expect(editor.marked()).toBe(after)
  expect(editor.disagreement()).toBeNull()
  for (let count = 0; count < 20; count++) editor.vorna.undo()
  expect(editor.markdown.trim()).toBe(text.replace('|', ''))
})
