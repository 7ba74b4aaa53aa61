/*
 * Checks the pandoc spans that criticToPandoc writes for review marks, including author, comment
 * numbers and escaping. Each row is tokenized afresh and passes no starting number, so its comment
 * ids begin at 0.
 */
import { expect, test } from 'vitest'
import { tokenizer } from '../inlineRenderer/tokenizer'
import { criticToPandoc } from './export'

/**
 * Marks without initials get "Reviewer" instead.
 */
const AB = 'author="AB"'

// Ids count from left to right, although the pieces are put into the text from the end. Blanks at
// the edge of a change become "&#32;", and a tag that writes nothing between two blanks takes one
// along.
test.each([
  ['The {++big++}{>>AB<<} dog', `The [big]{.insertion ${AB}} dog`],
  ['{~~husband~>Respondent~~}{>>AB<<}', `[husband]{.deletion ${AB}}[Respondent]{.insertion ${AB}}`],
  ['{==Held X.==}{>>XY: cite?<<}', '[cite?]{.comment-start id="0" author="XY"}Held X.[]{.comment-end id="0"}'],
  [
    '**{++x++}{>>AB: why [1]<<}** {>>b<<}',
    `**[why \\[1\\]]{.comment-start id="0" ${AB}}[x]{.insertion ${AB}}[]{.comment-end id="0"}** [b]{.comment-start id="1" author="Reviewer"}[]{.comment-end id="1"}`,
  ],
  ['{--x--}', '[x]{.deletion author="Reviewer"}'],
  [
    'held{++ firmly++}{>>AB<<} {--so --}that',
    `held[&#32;firmly]{.insertion ${AB}} [so&#32;]{.deletion author="Reviewer"}that`,
  ],
  [
    '{==a {--b--}{>>AB<<} c==}{>>XY: d<<}',
    `[d]{.comment-start id="0" author="XY"}a [b]{.deletion ${AB}} c[]{.comment-end id="0"}`,
  ],
  ['{==x==}{>>AB<<}', '[x]{.mark}'],
  ['Wow!{++ Stop.++}{>>AB<<}', `Wow!<!-- -->[&#32;Stop.]{.insertion ${AB}}`],
  ['3{++^rd^++}{>>AB<<} a{++\\ ++}{>>AB<<}', `3[<!-- -->^rd^]{.insertion ${AB}} a[\\\\&#32;]{.insertion ${AB}}`],
  ['a {>>AB<<} b', 'a b'],
  ['{++a [b++}', '[a \\[b]{.insertion author="Reviewer"}'],
  ['{++[a](b) `[`++}', '[[a](b) `[`]{.insertion author="Reviewer"}'],
  ['{++] `[`++}', '[\\] `[`]{.insertion author="Reviewer"}'],
  ['`{++a++}`', '`{++a++}`'],
])('%s', (text, expected) => expect(criticToPandoc(text, tokenizer(text)).text).toBe(expected))
