/*
 * Runs the same random edits on a paragraph twice, once as suggestions and once directly, and
 * compares the outcomes. Rejecting all marks must give back the paragraph to the letter. Accepting
 * them, together or one after another, must give the directly edited text, apart from blanks and
 * link parts without words.
 */
import { expect, test } from 'vitest'
import { choices } from '../../test/support/choices'
import { tagsInNode } from '../../test/support/tagsInNode'
import { changeText } from '../block/base/changeText'
import { flattenTokens } from '../block/base/formatText'
import { pressed } from '../block/base/typedText'
import { tokenizer } from '../inlineRenderer/tokenizer'
import type { IRange } from '../types'
import { resolveAllCritics, resolveCritic } from './decide'
import { collectCritics, isAttribution } from './marks'
import { suggestEdit } from './suggest'

tagsInNode()

const PARAGRAPHS = [
  'The **old** ferry left the `north pier` at dawn, and *nobody but the dog* saw it.',
  'One **bold word** and more: see [the _long_ guide](http://a.bc/guide), then run `npm install`.',
  'Half of it is ~~struck by hand~~, the rest _well_-known; **_both_ of them** hold $a+b$ still.',
  '**Note:** <u>press two keys</u> at once, or read `one` and `two` before *the end*.',
]

/** A word that goes takes one of the blanks around it along, and a link the blank that was left of it. */
const withoutBlanks = (text: string) => text.replace(/ |\[ *\]\([^)]*\)/g, '')

/**
 * Ranges count in the source text, signs of formatting included, so they serve as edit positions.
 * Only runs of letters are words: `a+b` in a formula gives two.
 */
function wordsIn(text: string): IRange[] {
  const leaves = flattenTokens(tokenizer(text)).filter(({ type }) => /^(?:text|inline_code|inline_math)$/.test(type))
  return leaves
    .flatMap(({ raw, range }) =>
      [...raw.matchAll(/\p{L}+/gu)].map(({ 0: word, index }) => {
        const start = range.start + index
        return { start, end: start + word.length }
      }),
    )
    .sort((a, b) => a.start - b.start)
}

/**
 * Each decision shifts what stands behind it, so the text is read anew before the next mark is
 * looked up.
 */
function acceptInOrder(text: string): string {
  const mark = collectCritics(tokenizer(text)).find((token) => !isAttribution(token))
  return mark ? acceptInOrder(resolveCritic(text, mark, 'accept').text) : text
}

test('accepted suggestions leave what the same edits make of the text, and rejected ones the text', () => {
  let [edits, refused] = [0, 0]
  for (let seed = 1; seed <= 120; seed++) {
    const { below, pick } = choices(seed)
    const given = pick(PARAGRAPHS)
    const words = wordsIn(given)
    let [suggested, edited] = [given, given]
    const told: unknown[] = []
    // From the end to the start: what is still to be edited stands where it stood.
    for (let next = words.length; next > 1 && told.length < 3; ) {
      next = below(next)
      const { start = 0, end: wordEnd = 0 } = words[next] ?? {}
      const last = words[Math.min(words.length - 1, next + below(4))]?.end ?? wordEnd
      const typed = pick(['', '', 'new', 'two words'])
      // Only typed text may go in without removing anything; with nothing typed, at least one word
      // goes, so no edit is empty.
      const end = typed && below(4) === 0 ? start : last + below(2)
      // A range may reach into what an earlier edit changed further right. Its offsets would then
      // mean other letters in the two texts, so it is passed over.
      const isStill = [suggested, edited].every((text) => text.startsWith(given.slice(0, end)))
      if (!isStill) continue
      const region = { at: start, removed: given.slice(start, end), inserted: typed }
      const result = suggestEdit(suggested, region, { initials: 'AB', direction: 'backward' })
      edits++
      // A refused edit is applied to neither text, which keeps them comparable.
      if (result.blocked) {
        refused++
        continue
      }
      told.push(region)
      suggested = result.text
      const source = { text: edited, read: tokenizer }
      const range = { start, end }
      edited = (typed ? pressed({ text: edited, range, typed }, tokenizer, false) : changeText(source, range)).text
    }
    const seen = JSON.stringify({ seed, told, suggested })
    const decided = (decision: 'accept' | 'reject') =>
      resolveAllCritics(suggested, decision, 'all', tokenizer(suggested))
    expect(decided('reject'), seen).toBe(given)
    expect(withoutBlanks(decided('accept')), seen).toBe(withoutBlanks(edited))
    expect(withoutBlanks(acceptInOrder(suggested)), seen).toBe(withoutBlanks(edited))
  }
  // Without this limit, refusing everything would pass as well. Of 200 edits, at most 9 may be
  // refused.
  expect(refused / edits).toBeLessThan(0.05)
})
