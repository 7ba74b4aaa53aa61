/*
 * Checks which typed lines turn into another block, what that block takes from the text, and where
 * Tab puts the caret in inline formats. These are functions of text and tokens, so no editor is
 * mounted.
 */
import { describe, expect, test } from 'vitest'
import { tokenizer } from '../../inlineRenderer/tokenizer'
import { findOpener, matchBlockConversion, openBlock, parseTableHeader } from './blockOpeners'
import { jumpOverCloser } from './endOfFormat'

// A line that closes what it opens and goes on with words stays text, as does a fence indented by
// four spaces.
test.each([
  ['$$', { kind: 'math' }],
  ['$$ x', { kind: 'math' }],
  ['$$x$$ is a formula', null],
  ['$$ where E is the energy.', null],
  ['```js', { kind: 'code', lang: 'js' }],
  ['``` js', { kind: 'code', lang: '' }],
  ['    ```js', null],
  ['```a``` is code', null],
  ['~~~js', { kind: 'code', lang: 'js' }],
  ['~~~gone~~~', null],
  ['|a|b|', { kind: 'table' }],
  ['|a|b', null],
  ['|a\\|b|c|', null],
  ["<div class='x'>", { kind: 'html', tagName: 'div' }],
  ['<DIV>', null],
  ['<img src=x>', null],
  ['<div> a', null],
])('%s opens %j', (text, match) => expect(matchBlockConversion(text)).toEqual(match))

// The last "|" may be missing. An escaped one does not divide cells, and its backslash stays in
// the cell.
test.each([
  ['| a | b |', [' a ', ' b ']],
  ['|a|b|c', ['a', 'b', 'c']],
  ['|||', ['', '']],
  ['|a\\|b|c|', ['a\\|b', 'c']],
  ['|a|b\\', ['a', 'b\\']],
])('the cells of %s', (text, cells) => expect(parseTableHeader(text)).toEqual(cells))

describe('no line behind an opener is lost', () => {
  const open = (text: string) => {
    const conversion = matchBlockConversion(text)
    return conversion && openBlock(conversion, text)
  }
  // Lines that do not belong to the block come back as `rest`, "next" behind the table for one;
  // what follows a closing "$$" is kept in `meta.closing`. `toMatchObject` compares just the keys
  // a row names.
  test.each([
    ['```js\na\nb', { name: 'code-block', text: 'a\nb' }, ''],
    ['```\na\n```', { name: 'code-block', text: 'a' }, ''],
    ['```mermaid\ngraph', { name: 'diagram', text: 'graph', meta: { type: 'mermaid', lang: 'yaml' } }, ''],
    ['$$\nx\n$$', { name: 'math-block', text: 'x' }, ''],
    ['$$\\begin{a}\nx\n\\end{a}', { name: 'math-block', text: '\\begin{a}\nx\n\\end{a}' }, ''],
    ['$$\\begin{a}\nx$$', { name: 'math-block', text: '\\begin{a}\nx' }, ''],
    ['<div class="x">', { name: 'html-block', text: '<div class="x">\n\n</div>' }, ''],
    ['```js title="x"', { name: 'code-block', meta: { lang: 'js title="x"' } }, ''],
    ['$$\nx\n$$ {#eq-a}', { name: 'math-block', text: 'x', meta: { closing: '\n$$ {#eq-a}' } }, ''],
    ['$$x^2$$', { name: 'math-block', text: 'x^2' }, ''],
    ['|a|b|\nnext', { name: 'table' }, 'next'],
  ])('%j', (text, state, rest) => expect(open(text)).toMatchObject({ state, rest }))
})

// The caret is at the very end, behind a table drawn otherwise or a formula followed by words.
test.each([
  '+---+---+\n| a | b |\n+===+===+\n| c | d |',
  '+---+---+\n| a | b |',
  '| a | b |\n| c | d |',
  '$$\nE\n$$ where E is the energy.',
  '$$\nE\n$$ with $E$ in joule',
])('Enter behind %j opens nothing', (text) => expect(findOpener(text, text.length)).toBeNull())

/** The caret before and after the jump. */
test.each([
  ['**bold|**', '**bold**|'],
  ['`a|`', '`a`|'],
  ['[a|](b)', '[a](|b)'],
  ['[a](b|)', '[a](b)|'],
  ['[a|][foo]', '[a][|foo]'],
  ['[foo|]', '[foo]|'],
  ['![a|][foo]', '![a][|foo]'],
  ['**a *b|***', '**a *b*|**'],
  ['**bo|ld**', '**bo|ld**'],
  ['a|', 'a|'],
])('Tab in %s', (before, after) => {
  // The first "|" marks the caret and is taken out. In "[a|](b)" the offset is 2 and the jump 2,
  // which gives "[a](|b)"; where there is no closer to jump, it is 0. The label "foo" must be
  // known, or "[a][foo]" would be plain text.
  const text = before.replace('|', '')
  const offset = before.indexOf('|')
  const to = offset + jumpOverCloser(tokenizer(text, { labels: new Map([['foo', 1]]) }), offset)
  expect(`${text.slice(0, to)}|${text.slice(to)}`).toBe(after)
})
