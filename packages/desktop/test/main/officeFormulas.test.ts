/*
 * Runs small formulas through the two finishers and compares the markup that comes out. The MathML
 * inputs are put together by the small builders, and the results lose a few details, which the
 * table leaves open, before they are compared. Font size and Word markup are checked by patterns
 * and a count instead.
 */
import { describe, expect, it } from 'vitest'
import { finishOpenFormula, finishWordFormulas } from '../../src/main/conversion/officeFormulas'

const row = (content: string) => `<math><mrow>${content}</mrow></math>`
const sign = (text: string, attributes = '') => `<mo${attributes}>${text}</mo>`
const fence = (text: string, form: string, grows = false) => sign(text, ` stretchy="${grows}" form="${form}"`)
const letter = '<mi>a</mi>'
/**
 * An empty mrow turns into an underscore, so the table can show where a sign got a neighbour that
 * holds nothing. The form attribute stays, because the rows about bars and fences compare it.
 */
const plain = (xml: string) => xml.replace(/ (?:fence|stretchy)="\w+"/g, '').replace(/<mrow \/>/g, '_')

describe('a formula of an OpenDocument', () => {
  it.each<[what: string, formula: string, expected: string]>([
    ['keeps the letters of a function', sign('lim') + letter, `<mi>lim</mi>${letter}`],
    ['has something on both sides of a sign', sign('≈') + letter + sign('='), `_${sign('≈')}${letter}${sign('=')}_`],
    [
      'has accents that stand by themselves',
      `<mover>${letter}${sign('\u0302', ' accent="true"')}</mover>`,
      `<mover>${letter}<mtext>^</mtext></mover>`,
    ],
    ['needs nothing before a minus', sign('−') + letter, sign('−') + letter],
    [
      'has two bars around a value',
      fence('∥', 'postfix') + letter + fence('∥', 'postfix'),
      `<mo form="prefix">∥</mo>${letter}<mo form="postfix">∥</mo>`,
    ],
    [
      'writes an open interval as words',
      fence('[', 'prefix') + letter + fence(')', 'postfix'),
      `<mtext>[</mtext>${letter}<mtext>)</mtext>`,
    ],
    [
      'ends a fence that only begins',
      fence('{', 'prefix', true) + letter,
      `<mo form="prefix">{</mo>${letter}<mo form="postfix" />`,
    ],
  ])('%s', (_, formula, expected) => {
    expect(plain(finishOpenFormula(row(formula)))).toBe(`<math><mrow><mrow>${expected}</mrow></mrow></math>`)
  })

  it('gets smaller only where the sheet has no room for it', () => {
    expect(finishOpenFormula(row(letter.repeat(50)))).not.toContain('mathsize')
    expect(finishOpenFormula(row(letter.repeat(132)))).toContain('mathsize="6.0pt"')
  })
})

it('writes formulas of Word in the order in which all programs read them, without gaps', () => {
  const run = (text: string) => `<m:r><m:t>${text}</m:t></m:r>`
  const cells = `<m:m><m:mr><m:e /><m:e>${run('=')}${run('b')}</m:e></m:mr><m:mr><m:e>${run('c')}</m:e></m:mr></m:m>`
  // The separator stands last here, but has to come out between the opening and the closing
  // character.
  const fences = '<m:begChr m:val="{" /><m:endChr m:val="" /><m:sepChr m:val="" />'
  const xml = finishWordFormulas(`<m:oMath><m:d><m:dPr>${fences}</m:dPr><m:e>${cells}</m:e></m:d></m:oMath>`)
  expect(xml).toMatch(/<m:begChr [^>]*><m:sepChr [^>]*><m:endChr [^>]*>/)
  expect(xml).not.toMatch(/<m:e \/>|<m:e><m:r><m:t>=/)
  // The cell around the matrix and two rows of two cells make 1 + 2 × 2 = 5, so the short second
  // row has to be filled up.
  expect(xml.match(/<m:e>/g)).toHaveLength(5)
})
