import { expect, test } from 'vitest'
import { choices } from '../../test/support/choices'
import { tokenizer } from '../inlineRenderer/tokenizer'
import { resolveAllCritics } from './decide'
import { type IEditRegion, suggestEdit } from './suggest'

const PIECES = [
  'word',
  'été',
  '**bold words**',
  '*it*',
  '`code x`',
  '[a link](http://a.bc/d)',
  '![alt](pic.png)',
  '$x^2$',
  '~~gone~~',
  '😀',
  ' !',
  'a{b}c',
  '<u>line</u>',
  ':smile:',
  'x--y',
  '++',
  'a~>b',
  '\n',
  '{',
  '{>>note<<}',
  'H~2~O',
  '[^1]',
  '\\*',
]
const TYPED = [
  'x',
  ' ',
  'two words ',
  ' more',
  '*',
  '`',
  '{',
  '}',
  '+',
  '~',
  '-',
  '>',
  '=',
  '😀',
  '++}',
  '~>',
  '$',
  '(',
  '"',
]

const original = (text: string) => resolveAllCritics(text, 'reject', 'changes', tokenizer(text))
const accepted = (text: string) => resolveAllCritics(text, 'accept', 'all', tokenizer(text))

const oneBlank = (text: string) => text.replace(/ +/g, ' ').trim()

/** A word that goes takes one of the blanks around it along. */
const withoutBlanks = (text: string) => text.replace(/ /g, '')

const EMPTIED = /(\*{1,2}|~{1,2}|<u>|\[)\uE000(?:\1|<\/u>|\]\(http[^)]*\))/

/** A format of which nothing is left may go with its words. */
function withoutEmptied(before: string, after: string): string {
  let text = `${before}\uE000${after}`
  while (EMPTIED.test(text)) text = text.replace(EMPTIED, '\uE000')
  return text.replace('\uE000', '')
}

/** How a format is written may change with its neighbours; its words stay. */
const wordsOf = (text: string) =>
  text.replace(/<\/?(?:u|strong|em|del|su[bp])>|\]\([^)]*\)/g, '').replace(/[^\p{L}\p{N}\p{Emoji_Presentation}]/gu, '')

/** What the accepted text may become when the same is typed there; null for an edit of the marks themselves. */
function typedInto(text: string, { at, removed, inserted }: IEditRegion): string[] | null {
  // Whoever takes syntax does not edit the words.
  if (/[*~`$<>[\]()\\]/.test(removed)) return null
  const end = at + removed.length
  const marked = accepted(`${text.slice(0, at)}\uE000${removed}\uE000${text.slice(end)}`)
  const [before, between, after = ''] = marked.split('\uE000')
  const isInText = between === removed && withoutBlanks(before + removed + after) === withoutBlanks(accepted(text))
  if (!isInText) return null
  return inserted ? [before + inserted + after] : [before + after, withoutEmptied(before ?? '', after)]
}

test('whatever is suggested, rejecting all of it gives the text back, and accepting all the edited one', () => {
  const seen = { recorded: 0, exact: 0, compared: 0 }
  for (let seed = 1; seed <= 300; seed++) {
    const { below, pick } = choices(seed)
    const pieces = Array.from({ length: 1 + below(12) }, () => pick(PIECES))
    const given = pieces.join(below(4) ? ' ' : '  ').trimStart()
    let text = given
    for (let step = 0; step < 15; step++) {
      const from = below(text.length + 1)
      const to = below(2) ? from : Math.min(text.length, from + 1 + below(6))
      const inserted = from < to && below(2) ? '' : pick(TYPED)
      const region = { at: from, removed: text.slice(from, to), inserted }
      const result = suggestEdit(text, region, { initials: 'AB', direction: below(2) ? 'forward' : 'backward' })
      if (result.blocked || result.text === text) continue
      seen.recorded++
      const told = JSON.stringify({ seed, text, region, result: result.text })
      expect(oneBlank(original(result.text)), told).toBe(oneBlank(given))
      if (original(result.text) === given) seen.exact++
      const edited = typedInto(text, region)
      if (edited !== null) {
        seen.compared++
        expect(edited.map(wordsOf), told).toContain(wordsOf(accepted(result.text)))
      }
      text = result.text
    }
  }
  expect(seen.compared).toBeGreaterThan(1000)
  // Only what would itself end a mark, typed between two blanks, costs one of them.
  expect(seen.exact / seen.recorded).toBeGreaterThan(0.98)
})
