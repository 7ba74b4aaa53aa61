import { expect, test } from 'vitest'
import { tagsInNode } from '../../../test/support/tagsInNode'
import { tokenizer } from '../../inlineRenderer/tokenizer'
import { toggleFormat } from './toggleFormat'

tagsInNode()
const read = (text: string) => tokenizer(text)

/** The selection stands between two "|", a caret is one. */
function toggle(marked: string, type: string): string {
  const [before = '', inside = '', after] = marked.split('|')
  const text = marked.replaceAll('|', '')
  const selected = { text, start: before.length, end: before.length + (after === undefined ? 0 : inside.length) }
  const result = toggleFormat({ text, read }, selected, type)
  const end = result.start === result.end ? '' : `${result.text.slice(result.start, result.end)}|`
  return `${result.text.slice(0, result.start)}|${end}${result.text.slice(result.end)}`
}

test.each([
  ['a |word| b', 'strong', 'a **|word|** b'],
  ['a |word |b', 'em', 'a *|word|* b'],
  ['a~|b|', 'del', 'a~<del>|b|</del>'],
  ['a | b', 'strong', 'a **|** b'],
  ['a **b|c** d', 'strong', 'a b|c d'],
  ['**bold**|', 'strong', 'bold|'],
  ['**bo|ld**', 'em', '**bo*|*ld**'],
  // What touches the selection goes on in it, and the space stays outside.
  ['**bold**| word|', 'strong', '**bold** **|word|**'],
  ['**bold**|er|', 'strong', '**bold|er|**'],
  ['a **b |c** d|', 'strong', 'a **b |c d|**'],
  ['a **b |c| d** e', 'strong', 'a **b** |c| **d** e'],
  // A format of another kind that goes on beyond the selection stays in one piece.
  ['a |b *c| d* e', 'strong', 'a **|b** ***c|** d* e'],
  ['a *b |c* d|', 'strong', 'a *b **|c*** **d|**'],
  ['a |b [c| d](e)', 'mark', 'a <mark>|b </mark>[<mark>c|</mark> d](e)'],
  ['a |b *c| d* e', 'inline_code', 'a `|b` *`c|` d* e'],
  // What stands beside the selection stays as it is written.
  ['**note**|: a| b', 'em', '**note**_|: a|_ b'],
  // Half of a note is none.
  ['a {>>on|e note<<} b| [**c**](d)', 'strong', 'a {>>one note<<}| **b|** [**c**](d)'],
  ['a |b {>>on|e note<<}', 'strong', 'a **|b** |{>>one note<<}'],
  ['a {>>one |note|<<} b', 'strong', 'a {>>one |note|<<} b'],
  // What is written in code, a formula or an address is no format.
  ['a <http://b.|c|/d>', 'strong', 'a **|<http://b.c/d>|**'],
  ['|a ![b](c) $d$ e|', 'inline_code', '`|a` ![b](c) $d$ `e|`'],
  ['`|a` ![b](c) $d$ `e|`', 'inline_code', '|a ![b](c) $d$ e|'],
  ['a `b|c` d', 'strong', 'a **`b|c`** d'],
  ['**`|b|c`**', 'strong', '`|b|`**`c`**'],
  ['a $b|c|$ d', 'mark', 'a <mark>$|bc|$</mark> d'],
  ['`|b|c`', 'link', '[`b`](|)`c`'],
  ['`b|c`', 'image', '`bc`![](|)'],
  ['`b|c`', 'inline_math', '$b|c$'],
  // A backtick beside the selection would lengthen the marker.
  ['a |b`|` c', 'inline_code', 'a ``` |b``| ``` c'],
  ['a `|b| c', 'inline_code', 'a `` |`b| `` c'],
  ['a ``` |`b| ``` c', 'inline_code', 'a |`b| c'],
  ['[a](b|c)', 'em', '*[a](b|c)*'],
  ['[a](b|c)', 'inline_code', '[a](b|c)'],
  ['***|a|***', 'clear', '|a|'],
  ['***|a|***', 'em', '**|a|**'],
  ['`co|de`', 'clear', 'co|de'],
  ['a `*b*|<i>`', 'clear', 'a \\*b*|\\<i>'],
  ['**a `*b*|`** c', 'inline_code', '__a \\*b*|__ c'],
  ['|a `\\\\\\*b` \\\\`\\\\`|', 'clear', '|a \\\\\\\\\\\\*b \\\\\\\\\\\\|'],
  ['|a [b](c) d|', 'clear', '|a b d|'],
  ['a |word| b', 'link', 'a [word](|) b'],
  ['a |word| b', 'image', 'a ![word](|) b'],
  ['|', 'link', '[](|)'],
  ['[a b|c](d "e")', 'link', 'a b|c'],
  ['a |word| b', 'mark', 'a <mark>|word|</mark> b'],
  // The backslash of a line break is no word.
  ['|*a*\\\n*b*\\\n|', 'em', '|a\\\nb|\\\n'],
  ['|a\\\nb|', 'inline_code', '`|a\nb|`'],
  // A format inside a link goes too, and the escape at its end stays.
  // Stars would mean nothing there.
  ['file|(s)|', 'strong', 'file<strong>|(s)|</strong>'],
  ['file<strong>|(s)|</strong>', 'strong', 'file|(s)|'],
  ['50|%| off', 'strong', '50<strong>|%|</strong> off'],
  ['ขาว|“ไป”|ดำ', 'strong', 'ขาว<strong>|“ไป”|</strong>ดำ'],
  ['ไป|ไหน|__ที่__', 'em', 'ไป*|ไหน|*\\_\\_ที่__'],
  // Words and formulas become one formula, without the space at its ends.
  ['a| b $c$| d', 'inline_math', 'a $|b c|$ d'],
  ['a | b *c |d*', 'inline_math', 'a  $|b$ *$c|$ d*'],
  // A dollar sign before a digit is money: nothing would be a formula there.
  ['in |1.|0', 'inline_math', 'in |1.|0'],
  // What is one to the eye is so for a format.
  ['a &a|mp; b|', 'strong', 'a **|&amp; b|**'],
  ['a :sm|il|e: b', 'em', 'a *|:smile:|* b'],
  ['|a https://b.|org/d', 'mark', '<mark>|a https://b.org/d|</mark>'],
  // A backslash that ends the line goes on doing so, and one that ends a format is written as one.
  ['|a\\\n|b', 'strong', '**|a|**\\\nb'],
  ['|C:\\|x', 'u', '<u>|C:\\\\|</u>x'],
  ['<mark>|a<br/>|</mark> b', 'mark', '|a<br/>| b'],
  ['|a **|b**', 'mark', '<mark>|a|</mark> **b**'],
  ['x^a|b|^ c', 'strong', 'x<sup>a**|b|**</sup> c'],
  ['x^a|b|^ c', 'inline_code', 'x<sup>a`|b|`</sup> c'],
  ['x~|ab|~ c', 'sub', 'x|ab| c'],
  // A picture is no format of its description.
  ['|a ![b](c) *d*|', 'clear', '|a ![b](c) d|'],
  ['[**a|b**](c)', 'strong', '[a|b](c)'],
  ['**a|\\\\**', 'strong', 'a|\\\\'],
])('%s: %s', (before, type, after) => expect(toggle(before, type)).toBe(after))
