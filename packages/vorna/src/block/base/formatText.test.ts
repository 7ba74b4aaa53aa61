import { expect, test } from 'vitest'
import { tokenizer } from '../../inlineRenderer/tokenizer'
import { formatsInRange, toggleFormat } from './formatText'

/** The selection stands between two "|", a caret is one. */
function toggle(marked: string, type: string): string {
  const [before = '', inside = '', after] = marked.split('|')
  const text = marked.replaceAll('|', '')
  const selected = { text, start: before.length, end: before.length + (after === undefined ? 0 : inside.length) }
  const result = toggleFormat(selected, formatsInRange(tokenizer(text), selected), type, tokenizer)
  const end = result.start === result.end ? '' : `${result.text.slice(result.start, result.end)}|`
  return `${result.text.slice(0, result.start)}|${end}${result.text.slice(result.end)}`
}

test.each([
  ['a |word| b', 'strong', 'a **|word|** b'],
  ['a |word |b', 'em', 'a *|word|* b'],
  ['a | b', 'strong', 'a **|** b'],
  ['a **b|c** d', 'strong', 'a b|c d'],
  ['**bold**|', 'strong', 'bold|'],
  ['**bo|ld**', 'em', '**bo*|*ld**'],
  // What touches the selection is taken apart, and the space stays outside.
  ['**bold**| word|', 'strong', 'bold **|word|**'],
  ['a **b |c** d|', 'strong', 'a b **|c d|**'],
  // A format of another kind that is cut in two stays on both sides.
  ['a |b *c| d* e', 'strong', 'a **|b *c*|** *d* e'],
  ['a *b |c* d|', 'strong', 'a *b* **|*c* d|**'],
  ['a |b [c| d](e)', 'mark', 'a <mark>|b [c](e)|</mark>[ d](e)'],
  ['a |b *c| d* e', 'inline_code', 'a `|b c|` d e'],
  // What is written in code, a formula or an address is no format.
  ['a `b|c` d', 'strong', 'a **`b|c`** d'],
  ['**`|b|c`**', 'strong', '`|b|c`'],
  ['a $b|c|$ d', 'mark', 'a <mark>$b|c|$</mark> d'],
  ['`|b|c`', 'link', '[`bc`](|)'],
  ['`b|c`', 'image', '`bc`![](|)'],
  ['`b|c`', 'inline_math', '$b|c$'],
  ['[a](b|c)', 'em', '*[a](b|c)*'],
  ['[a](b|c)', 'inline_code', '[a](b|c)'],
  ['***|a|***', 'clear', '|a|'],
  ['***|a|***', 'em', '**|a|**'],
  ['`co|de`', 'clear', 'co|de'],
  ['|a [b](c) d|', 'clear', '|a b d|'],
  ['a |word| b', 'link', 'a [word](|) b'],
  ['a |word| b', 'image', 'a ![word](|) b'],
  ['|', 'link', '[](|)'],
  ['[a b|c](d "e")', 'link', 'a b|c'],
  ['a |word| b', 'mark', 'a <mark>|word|</mark> b'],
  // A format inside a link goes too, and the escape at its end stays.
  ['[**a|b**](c)', 'strong', '[a|b](c)'],
  ['**a|\\\\**', 'strong', 'a|\\\\'],
])('%s: %s', (before, type, after) => expect(toggle(before, type)).toBe(after))
