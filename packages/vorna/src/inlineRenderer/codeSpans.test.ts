/*
 * Compares the lookup in `CodeSpans` with the `inline_code` rule on 20,000 texts, each built from
 * its own seed.
 */
import { expect, test } from 'vitest'
import { choices } from '../../test/support/choices'
import { CodeSpans } from './codeSpans'
import { inlineRules } from './rules'

test('a code span is as long as its rule says', () => {
  for (let seed = 0; seed < 20_000; seed++) {
    const { below, pick } = choices(seed)
    const text = `\`${Array.from({ length: below(12) }, () => pick(['`', '``', '```', 'a', 'b c', '\n', '\\'])).join('')}`
    const match = inlineRules.inline_code.exec(text)
    const rule = match && { marker: match.groups?.marker, length: match[0].length }
    // The text stands on both sides so that a failure shows its input.
    expect([text, new CodeSpans(text).at(0)]).toEqual([text, rule])
  }
})
