import { expect, test } from 'vitest'
import { EXPORT_PROFILE } from '../config'
import { sanitize, sanitizeInPieces } from './sanitize'

const MARKUP = [
  ...['<p>', '</p>', '<div onclick="a()">', '</div>', '<b>', '</b>', '<a href="javascript:a()">', '</a>', '<table>'],
  ...['<tr><td>', '</table>', '<pre>\n\n', '</pre>', '<script>a()', '</script>', '<style>', '</style>', '<template>'],
  ...['<svg><style>', '<math><mi>', '</svg>', '<img src="x" onerror="a()">', '<body onload="a()">', '<!-- ', ' -->'],
  ...[
    '<link href="a">',
    '<title>',
    '</title>',
    '<noscript>',
    '<form><input name="body">',
    '</form>',
    '\n',
    ' ',
    'a &lt;',
  ],
]

test('markup cleaned in pieces is what it is when cleaned as a whole', () => {
  let seed = 1
  const random = (end: number) => {
    seed = (seed * 48271) % 2147483647
    return seed % end
  }
  for (let round = 0; round < 500; round++) {
    const html = Array.from({ length: random(120) }, () => MARKUP[random(MARKUP.length)]).join('')
    expect([...sanitizeInPieces(html, EXPORT_PROFILE)].join(''), html).toBe(sanitize(html, EXPORT_PROFILE))
  }
})
