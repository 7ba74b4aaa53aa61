/*
 * Checks that copying, cutting and typing over a selection take exactly what is marked and leave
 * the rest looking as it did. Random documents are played from seeds: every text is reduced to its
 * visible characters with their formats, split into marked and unmarked ones, and compared with
 * what the editor copies or leaves. Comparing looks instead of source lets markers be closed,
 * reopened or moved. Behind that come fixed cases, where the exact source and the place of the
 * caret count.
 */
import { afterEach, describe, expect, test } from 'vitest'
import { testKeys } from '../../test/support/cases'
import { choices } from '../../test/support/choices'
import { copy, paste } from '../../test/support/clipboard'
import { mount, type TestEditor, unmountAll } from '../../test/support/editor'
import type { Content } from '../block/base/content'
import { tokenizer } from '../inlineRenderer/tokenizer'
import type { IBlockState, IInlineToken } from '../types'

afterEach(unmountAll)

/** A character as a reader sees it, with its formats, or something that is no text. */
interface ISeen {
  /**
   * Counted in the source of the block, markers included: the t of **two** stands at 2.
   */
  offset: number
  /**
   * Formats come first and the character last, as in " strongt", so that slice(-1) gives the bare
   * character.
   */
  look: string
}

/**
 * Walks down the tokens and hands the formats gathered so far to the children, so markers
 * themselves leave no entry.
 */
function seenIn(tokens: readonly IInlineToken[], formats = ''): ISeen[] {
  return tokens.flatMap((token) => {
    const { range, raw, type } = token
    const letters = (text: string, start: number, look: string) =>
      [...text].map((letter, index) => ({ offset: start + index, look: look + letter }))
    switch (type) {
      case 'text':
        return letters(raw, range.start, formats)
      case 'strong':
      case 'em':
      case 'del':
        // Sorted, so that the order of nesting makes no difference: em in strong and strong in em
        // both give " em strong".
        return seenIn(token.children, [...formats.split(' '), type].sort().join(' '))
      case 'html_tag':
      case 'link':
        // The address or tag becomes part of the look, so a link that loses its target counts as
        // changed.
        return seenIn(token.children ?? [], `${formats} ${type === 'link' ? token.href : token.tag} `)
      case 'inline_code':
      case 'inline_math':
        // The content starts behind the marker: the f of `four` is at 1, not 0.
        return letters(token.content, range.start + token.marker.length, `${formats} ${type} `)
      case 'header':
      case 'backlash':
        return []
      default:
        // Anything else counts as one thing at its start, since it can only be there whole or not
        // at all.
        return [{ offset: range.start, look: formats + raw.trim() }]
    }
  })
}

const seenOf = (text: string) => seenIn(tokenizer(text))
/** White space has no look. */
const words = (looks: string[]) => looks.filter((look) => look.trimEnd() === look).join('|')

interface ISeenBlock {
  kind: string
  seen: string[]
}

/**
 * Flattens the tree to the blocks that show something. Quotes stay in the kind as "> ", but lists
 * and their depth do not, so an item may change its level without counting as changed.
 */
function blocksOf(states: readonly IBlockState[], around = ''): ISeenBlock[] {
  return states.flatMap((state): ISeenBlock[] => {
    if ('children' in state) return blocksOf(state.children, around + (/quote/.test(state.name) ? '> ' : ''))
    const isWords = /paragraph|heading|cell/.test(state.name)
    const seen = isWords ? seenOf(state.text).map(({ look }) => look) : [...state.text]
    const level = state.name.endsWith('heading') && 'meta' in state ? JSON.stringify(state.meta) : ''
    // Empty blocks are dropped here, and whoever counts blocks to compare with this list has to
    // drop them too.
    return seen.length > 0 ? [{ kind: around + state.name + level, seen }] : []
  })
}

const WORDS = [
  'one',
  '**two**',
  '*three*',
  '`four`',
  '~~five~~',
  '[six](x.y)',
  '***seven***',
  'a **b *c* d** e',
  '<u>f</u>',
]
/**
 * Entries that occur more than once are picked more often: three of ten give a plain paragraph.
 */
const BLOCKS = ['', '', '', '# ', '## ', '> ', '- ', '- ', '1. ', '- [ ] ']
const SOLID = [
  '---',
  '```js\nlet a\n\nb\n```',
  '$$\nx\n$$',
  '| a | b |\n| - | - |\n| c | d |',
  '- i\n  - j\n  - k\n- l',
]

const isWords = (content: Content) => /paragraph|heading/.test(content.blockName)

function seenBy(content: Content): ISeen[] {
  // A state is read by its text alone, without the language, so the language must not count on
  // this side either.
  if (content.is('language-input')) return []
  const isFormatted = isWords(content) || content.is('table.cell.content')
  return isFormatted ? seenOf(content.text) : [...content.text].map((look, offset) => ({ look, offset }))
}

function contentsOf({ vorna }: TestEditor): Content[] {
  const contents: Content[] = []
  let content = vorna.editor.scrollPage?.firstContentInDescendant()
  for (; content; content = content.nextContentInContext()) contents.push(content)
  return contents
}

type Action = 'copy' | 'cut' | 'type over'

/**
 * Plays one random document with one action. The seed decides the document, the selection and its
 * direction, so a failure can be repeated from the number in its message.
 */
async function play(seed: number, action: Action) {
  const { below, pick } = choices(seed)
  const sentence = () => Array.from({ length: 1 + below(4) }, () => pick(WORDS)).join(pick([' ', ' ', ', ']))
  const blocks = Array.from({ length: 2 + below(5) }, () => (below(4) ? pick(BLOCKS) + sentence() : pick(SOLID)))
  const editor = mount(blocks.join('\n\n'), { caret: '‸' })
  const { vorna } = editor
  const contents = contentsOf(editor)
  // Both ends are put into paragraphs or headings; without one there is no place for them.
  if (!contents.some(isWords)) return editor.destroy()
  const end = () => {
    const block = pick(contents.filter(isWords))
    // Ends fall in front of a visible character or at the very end, not inside a marker: "a **b**"
    // gives 0, 1, 4 and 7.
    const places = [...seenOf(block.text).map(({ offset }) => offset), block.text.length]
    return { block, offset: below(3) ? pick(places) : pick([places[0] ?? 0, block.text.length]), path: block.path }
  }
  // One number for a place in the whole document: offset 3 in the third content is 20003. This
  // holds while texts are shorter than 10,000.
  const order = (block: Content, offset: number) => contents.indexOf(block) * 10_000 + offset
  const [from, to] = [end(), end()].sort((a, b) => order(a.block, a.offset) - order(b.block, b.offset))
  if (!from || !to || (from.block === to.block && from.offset === to.offset)) return editor.destroy()
  // Backwards as well, since the focus may stand before the anchor.
  vorna.editor.selection.setSelection(...(below(2) ? ([from, to] as const) : ([to, from] as const)))

  const looks = (isMarked: boolean) =>
    contents.flatMap((block) => {
      // The start is inside and the end is not, so each character falls to exactly one side.
      const isInside = ({ offset }: ISeen) =>
        order(block, offset) >= order(from.block, from.offset) && order(block, offset) < order(to.block, to.offset)
      return seenBy(block).filter((seen) => isInside(seen) === isMarked)
    })
  const [marked, rest] = [looks(true), looks(false)].map((seen) => seen.map(({ look }) => look)) as [string[], string[]]
  const selected = editor.marked()
  const before = vorna.getState()
  const check = (what: string, got: unknown, wanted: unknown) => {
    if (JSON.stringify(got) === JSON.stringify(wanted)) return
    const [is, was] = [got, wanted].map((value) => JSON.stringify(value))
    throw new Error(`Seed ${seed}, ${what} in\n${selected}\ngave\n${editor.marked()}\n${is}\n${was}`)
  }

  if (action === 'type over') await editor.press('X')
  const { text } = action === 'type over' ? { text: '' } : copy(editor, action === 'cut' ? 'cut' : 'copy')
  if (action === 'copy') {
    const copied = blocksOf(vorna.editor.jsonState.markdownToState(text)).flatMap(({ seen }) => seen)
    // What lies inside one format is copied as plain characters.
    const read = from.block === to.block ? (seen: string[]) => words(seen.map((look) => look.slice(-1))) : words
    check(action, read(copied), read(marked))
    return editor.destroy()
  }
  const after = blocksOf(vorna.getState())
  // The random texts have no capital X, so this drops just the letter that was typed.
  const left = after.flatMap(({ seen }) => seen).filter((look) => !look.endsWith('X'))
  check(action, words(left), words(rest))
  check(action, editor.disagreement(), null)
  // The blocks before and behind keep their kinds.
  const were = blocksOf(before)
  // Counts as blocksOf does, without what shows nothing, so that the numbers fit its lists.
  const count = (part: Content[]) => part.filter((block) => seenBy(block).length > 0).length
  const head = count(contents.slice(0, contents.indexOf(from.block)))
  const tail = count(contents.slice(contents.indexOf(to.block) + 1))
  check(action, after.slice(0, head), were.slice(0, head))
  // Counted from the length, because slice(-tail) would give the whole list for a tail of 0.
  check(action, after.slice(after.length - tail), were.slice(were.length - tail))
  if (action === 'cut') {
    await paste(editor, { text })
    check('cut and pasted back', vorna.getState(), before)
    // Takes back the paste, so that the undo below meets the cut as its own single step.
    vorna.undo()
  }
  vorna.undo()
  check('undone', vorna.getState(), before)
  editor.destroy()
}

// Copy and cut run through seeds 0 to 299 in five cases of 60 each, typing over through 0 to 59.
test.each<[Action, number]>([
  ...[0, 60, 120, 180, 240].flatMap((first): [Action, number][] => [
    ['copy', first],
    ['cut', first],
  ]),
  ['type over', 0],
])('%s takes what is marked as it looks, and nothing else (%i)', async (action, first) => {
  for (let seed = first; seed < first + 60; seed++) await play(seed, action)
})

describe('what is marked goes, and the rest stays as it looks', () => {
  // How much of the first block is marked decides. From a|lpha to |# b the heading is only touched
  // and stays; from a| to |b nothing but the break is marked, so the two are joined.
  testKeys([
    ['|alpha\n\n|## Head', '{Delete}', '## |Head'],
    ['|alpha\n\n|## Head', 'y', 'y|\n\n## Head'],
    ['|alpha\n\n|- a\n- b', '{Delete}', '- |a\n- b'],
    ['|alpha\n\n|- [ ] a', '{Delete}', '- [ ] |a'],
    ['a|lpha\n\n|# b', '{Delete}', 'a|\n\n# b'],
    ['a|\n\n|b', '{Delete}', 'a|b'],
    ['x\n\n# |a\n\nb|b\n\ny', '{Delete}', 'x\n\n|b\n\ny'],
    ['some **bol|d words** here\n\nnext *it| is* so', '{Delete}', 'some **bol|** *is* so'],
    ['one **two**\n\n|**three** four', '{Backspace}', 'one **two|three** four'],
    ['one **two**|\n\n**three** four', '{Delete}', 'one **two|three** four'],
    ['a **b|c** d', '{Enter}', 'a **b**\n\n|**c** d'],
    ['a {++b|c++}{>>AB: x<<} d', '{Enter}', 'a {++b++}{>>AB<<}\n\n|{++c++}{>>AB: x<<} d'],
    ['a {~~b~>c|~~}{>>AB: x<<} d', '{Enter}e', 'a {~~b~>c~~}{>>AB: x<<}\n\ne| d'],
    ['a {++b|c++}{>>AB<<} d', '{Enter}{Backspace}', 'a {++b|c++}{>>AB<<} d'],
    ['a **b|c** d| e', 'y', 'a **by|** e'],
    ['- a\n- |b\n- c|\n- d', '{Control>}x{/Control}', '- a\n- |d'],
    ['- a|b\n  - c|d', '{Delete}', '- a|d'],
    ['- a\n  - |b\n  - c|\n- d', '{Control>}x{/Control}', '- a|\n- d'],
    ['- |b\n  - c|d\n  - e', '{Delete}', '- |d\n- e'],
  ])
})

// Items come out without the depth they had, a heading marked from its first word brings its
// marker, and a format cut in two is closed or reopened around the copied part.
test.each([
  ['- a\n  - |b\n  - c|', '- b\n- c\n'],
  ['- a\n  - |b\n- c|', '- b\n- c\n'],
  ['# |a\n\nb|', '# a\n\nb\n'],
  ['|a\n\n|# b', 'a\n'],
  ['some **bol|d words** here\n\nnext *it| is* so', '**d words** here\n\nnext *it*\n'],
])('%j is copied as %j', (text, copied) => {
  expect(copy(mount(text)).text).toBe(copied)
})

test('a line above a table goes without its cells, and a section pasted above a heading leaves it one', async () => {
  // The pipes belong to the table here, so another sign marks the caret.
  const editor = mount('‸alpha\n\n| ‸a   | b   |\n| --- | --- |\n| c   | d   |', { caret: '‸' })
  await editor.press('{Delete}')
  expect(editor.marked()).toBe('| ‸a   | b   |\n| --- | --- |\n| c   | d   |')

  const section = mount('# Alpha\n\na\n\n# |Beta\n\nb|')
  const { text } = copy(section, 'cut')
  // Offset 2 is behind "# ", in front of the first word of the heading.
  section.vorna.editor.scrollPage?.firstContentInDescendant()?.setCursor(2, 2, true)
  await paste(section, { text })
  // Where the section was, an empty line is left to write in.
  expect(section.marked().trimEnd()).toBe('# Beta\n\nb|\n\n# Alpha\n\na')
  expect(section.disagreement()).toBeNull()
})

test('in the first row of all, Shift+Up marks to the start', async () => {
  const editor = mount('| a‸b |\n| --- |\n| c   |\n\nd', { caret: '‸' })
  // There is no row above to go to, so the focus moves to the start of the cell while the anchor
  // stays between the letters.
  await editor.press('{Shift>}{ArrowUp}{/Shift}')
  expect(editor.marked()).toBe('| ‸a‸b  |\n| --- |\n| c   |\n\nd')
})
