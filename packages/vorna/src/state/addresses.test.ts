/*
 * Checks both functions on one text that mixes real addresses with lookalikes in front matter,
 * code, a comment and a formula.
 */
import { expect, test } from 'vitest'
import { changeAddresses, findAddresses } from './addresses'

const TEXT = `---
cover: a.png
---

Title ![a](a.png "t")
===
* one [![b](<b c.png>)](d.md#e)  and \`![](code.png)\`
* *two ![](f.png =20x30)*

<p align=center><img width="3" src="g.png"><!-- <img src="comment.png"> --></p>

| x | ![](h.png) |
|---|---|
| $![](math.png)$ | [link](i(1).md 'u') |

    ![](code.png)

[label]: <j.png> "v"
`

test('the addresses in a text are changed, and nothing else in it', () => {
  // In sorted order, as the result is sorted before the comparison.
  const addresses = ['a.png', 'b c.png', 'd.md#e', 'f.png =20x30', 'g.png', 'h.png', 'i(1).md', 'j.png']
  expect(findAddresses(TEXT).sort()).toEqual(addresses)
  // Each replace changes the first match only, and the lookbehind passes over the cover line,
  // which also has a.png.
  const expected = addresses.reduce(
    (text, address) => text.replace(new RegExp(`(?<!cover: )${address.replace(/[()]/g, '\\$&')}`), `../x/${address}`),
    TEXT,
  )
  expect(changeAddresses(TEXT, (address) => `../x/${address}`)).toBe(expected)
})
