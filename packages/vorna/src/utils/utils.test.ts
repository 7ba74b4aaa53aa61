/*
 * Checks the helpers that need no editor: the fixed tables of the configuration, counting, cutting
 * ranges, escaping and ids. Each expectation is a literal value, so a changed table or rule shows
 * at once.
 */
import { expect, test } from 'vitest'
import { CLASS_NAMES, HTML_TAGS, URL_REG } from '../config'
import { conflict, union } from '.'
import { escapeInBlockHtml } from './sanitize'
import { escapeHTML, getUniqueId, wordCount } from './text'

test('carries its tables whole', () => {
  // A fixed number, so an entry that is lost or added by accident is noticed; it changes along
  // with the table.
  expect(HTML_TAGS).toHaveLength(115)
  const names = Object.entries(CLASS_NAMES)
  expect(names).toHaveLength(99)
  for (const [key, name] of names) expect(name).toBe(key.toLowerCase().replaceAll('_', '-'))
})

test('counts words and characters', () => {
  expect(wordCount('hello world')).toEqual({ word: 2, character: 10 })
  expect(wordCount('漢字')).toEqual({ word: 2, character: 2 })
  // Three code units are skipped: the second half of the first character, the accent and the
  // variation selector. That leaves 2 + 4 + 1.
  expect(wordCount('𠮷野 cafe\u0301 ❤️')).toMatchObject({ character: 7 })
  // The loop counts 4 + 3 + 2 + 4 = 13; the joined signs take off two for the family, one for the
  // skin tone and two for the flags.
  expect(wordCount('ひらがな 👨‍👩‍👧 👍🏽 🇩🇪🇫🇷')).toMatchObject({ character: 8 })
  expect(wordCount('a\n\n\nb\nc')).toMatchObject({ word: 3 })
  expect(wordCount('')).toEqual({ word: 0, character: 0 })
})

test('cuts highlights to tokens', () => {
  const token = { start: 0, end: 5 }
  expect(union(token, { start: 5, end: 8, active: true })).toBeNull()
  expect(union(token, { start: 3, end: 8, active: true })).toEqual({ start: 3, end: 5, active: true })
  // Ranges that merely touch are in conflict, though `union` finds nothing in common between them.
  expect(conflict([0, 5], [5, 8])).toBe(true)
  expect(conflict([0, 4], [5, 8])).toBe(false)
})

test('escapes', () => {
  const text = `<a href="b">'&amp;'</a>`
  expect(escapeHTML(text)).toBe('&lt;a href=&quot;b&quot;&gt;&#39;&amp;amp;&#39;&lt;/a&gt;')
  expect(escapeInBlockHtml('<p><title>a <b>b</b></title></p>')).toBe('<p>&lt;title&gt;a <b>b</b>&lt;/title&gt;</p>')
  expect([URL_REG.test('https://a.bc/d'), URL_REG.test('https://a.bc')]).toEqual([true, false])
  // Only the distance counts, since the counter belongs to the module and may have moved before.
  const [first, second] = [getUniqueId(), getUniqueId()].map((id) => Number(id.slice('vn-'.length)))
  expect(second).toBe((first ?? 0) + 1)
})
