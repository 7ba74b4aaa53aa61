/*
 * Plays random edits on random formatted texts and holds every result against a plain model, a
 * list of the letters a reader sees with the formats around each. The model cuts, joins or
 * reformats that list while changeText and toggleFormat rewrite the source. Afterwards the
 * tokenizer and micromark must both show what the list says. Each step goes on from the text the
 * last one left, so edits also meet markup that earlier edits wrote.
 */
import { micromark } from 'micromark'
import { gfm, gfmHtml } from 'micromark-extension-gfm'
import { expect, test } from 'vitest'
import { choices } from '../../../test/support/choices'
import { tagsInNode } from '../../../test/support/tagsInNode'
import { tokenizer } from '../../inlineRenderer/tokenizer'
import type { IInlineToken } from '../../types'
import { changeText } from './changeText'
import { piecesOf } from './textPieces'
import { toggleFormat } from './toggleFormat'

tagsInNode()
const read = (text: string) => tokenizer(text, { hasBeginRules: false })

/** A character as a reader sees it. */
interface ILetter {
  letter: string
  formats: readonly string[]
}
interface IPlacedLetter extends ILetter {
  /**
   * Offsets into the source in UTF-16 units, with the markers counted, so that a range made of
   * them can go straight to changeText.
   */
  start: number
  end: number
}

function lettersIn(tokens: readonly IInlineToken[], formats: readonly string[] = []): IPlacedLetter[] {
  const letters = (text: string, from: number, around = formats) =>
    Array.from(text.matchAll(/./gsu), ({ 0: letter, index }) => {
      // There is one entry for each code point, and the emoji with a skin tone makes two. A range
      // may thus begin or end inside what looks like one character.
      return { letter, formats: around, start: from + index, end: from + index + letter.length }
    })
  return tokens.flatMap((token): IPlacedLetter[] => {
    if (token.type === 'backlash') return []
    // The content begins behind the opening marker: for a span at 4 with a marker of one backtick,
    // the first letter is at 5.
    if (token.type === 'inline_code')
      return letters(token.content, token.range.start + token.marker.length, [...formats, 'code'])
    const name = token.type === 'html_tag' ? token.tag : token.type
    if ('children' in token && token.children) return lettersIn(token.children, [...formats, name])
    return letters(token.raw, token.range.start)
  })
}

const ENTITIES: Partial<Record<string, string>> = { amp: '&', lt: '<', gt: '>', quot: '"' }

/** The same by another program. The dot keeps the text from being a list or a quote. */
function lettersElsewhere(text: string): ILetter[] {
  // Without allowDangerousHtml micromark would escape tags like <u> and show them as letters
  // instead of formats.
  const html = micromark(`.${text}`, { extensions: [gfm()], htmlExtensions: [gfmHtml()], allowDangerousHtml: true })
  const open: string[] = []
  const letters: ILetter[] = []
  // A match is a whole tag, an entity or a single character. Tags only move the stack of open
  // formats, and everything else becomes a letter with a copy of that stack.
  for (const [part, closing, tag, entity] of html.matchAll(/<(\/?)(\w+)[^>]*>|&(\w+);|[^<&]/gu)) {
    const name = tag === 'a' ? 'link' : tag
    if (closing) open.pop()
    else if (name) open.push(name)
    else letters.push({ letter: ENTITIES[entity ?? ''] ?? part, formats: open.filter((format) => format !== 'p') })
  }
  // The first letter is the dot put before the text.
  return letters.slice(1)
}

/** White space has no look. */
const looks = (letters: readonly ILetter[]) =>
  letters
    .filter(({ letter }) => letter.trim())
    .map(({ letter, formats }) => letter + [...new Set(formats)].sort().join())
    .join(' ')

/**
 * Brackets, quotes and signs matter because whether stars open or close emphasis depends on the
 * punctuation and blanks beside them. The scripts add words without blanks, combining marks and
 * text from right to left.
 */
const WORDS = [
  'one',
  'two,',
  '(three)',
  '50%',
  'f(s)',
  'ไปไหน',
  '“ไป”',
  '中文',
  '（好）',
  'مرحبا',
  'привет',
  '«да»',
  'שלום',
  'नमस्ते',
  '👍🏽',
]
/**
 * The empty pair stands here twice, which makes plain phrases twice as likely as any one format.
 */
const FORMATS = [
  ['**', '**'],
  ['*', '*'],
  ['~~', '~~'],
  ['[', '](x.y)'],
  ['<u>', '</u>'],
  ['', ''],
  ['', ''],
] as const
/**
 * From the name toggleFormat takes to the one lettersIn reports; they differ for code alone.
 */
const COMMANDS = {
  strong: 'strong',
  em: 'em',
  del: 'del',
  u: 'u',
  mark: 'mark',
  sup: 'sup',
  inline_code: 'code',
} as const

function play(seed: number) {
  const { below, pick } = choices(seed)
  const phrase = () => {
    const words = Array.from({ length: 1 + below(3) }, () => (below(6) ? pick(WORDS) : '`co de`'))
    const [open, close] = pick(FORMATS)
    return open + words.join(' ') + close
  }
  let text = Array.from({ length: 1 + below(5) }, phrase).join(' ')
  for (let step = 0; step < 15; step++) {
    const shown = lettersIn(read(text))
    const [from, to] = [below(shown.length + 1), below(shown.length + 1)].sort((a, b) => a - b) as [number, number]
    const start = shown[from]?.start ?? text.length
    // The range hugs its letters and leaves the markers around them out: the first three letters
    // of "**one** two" give 2 to 5.
    const range = { start, end: to > from ? (shown[to - 1]?.end ?? start) : start }
    const [before, inside, after] = [shown.slice(0, from), shown.slice(from, to), shown.slice(to)]
    const check = (what: string, next: string, letters: readonly ILetter[]) => {
      const was = `${text.slice(0, range.start)}|${text.slice(range.start, range.end)}|${text.slice(range.end)}`
      const note = `Seed ${seed}, ${what}: ${was} gave ${next}`
      expect(looks(lettersIn(read(next))), note).toBe(looks(letters))
      expect(looks(lettersElsewhere(next)), note).toBe(looks(letters))
      return next
    }
    const isOver = inside.some(({ letter }) => letter.trim())
    const action = below(3)
    // Only long texts lose letters, so that there is something left to edit. Below that a 0 falls
    // through to a paste or a command.
    if (action === 0 && shown.length > 40) {
      text = check('delete', changeText({ text, read }, range).text, [...before, ...after])
    } else if (action === 1 || !isOver) {
      const pasted = phrase()
      const { text: next } = changeText({ text, read }, range, piecesOf({ text: pasted, read }))
      text = check(`paste ${pasted}`, next, [...before, ...lettersIn(read(pasted)), ...after])
    } else {
      const command = pick(Object.keys(COMMANDS) as Array<keyof typeof COMMANDS>)
      const name = COMMANDS[command]
      // As in an editor, a command takes the format away only if every visible letter has it, and
      // otherwise gives it to all.
      const isOn = inside.every(({ letter, formats }) => !letter.trim() || formats.includes(name))
      const changed = inside.map(({ letter, formats }) => ({
        letter,
        formats: isOn ? formats.filter((format) => format !== name) : [...formats, name],
      }))
      const on = toggleFormat({ text, read }, range, command)
      check(command, on.text, [...before, ...changed, ...after])
      // Switched on and off again, also with another one in between, they leave the text as it was.
      const near = [...before.slice(-1), ...inside, ...after.slice(0, 1)]
      const others = (Object.keys(COMMANDS) as Array<keyof typeof COMMANDS>).filter((type) => type !== 'inline_code')
      // A format already on one of these letters would join the new one, and switching it off
      // again could not give back the same source.
      const isNew = (type: keyof typeof COMMANDS) => !near.some(({ formats }) => formats.includes(COMMANDS[type]))
      const toggled = (types: readonly string[]) =>
        types.reduce((state, type) => toggleFormat({ text: state.text, read }, state, type), { text, ...range }).text
      const other = pick(others)
      // This compares the source itself and not only its look, so it runs just on the first step,
      // while the text is still as the phrases spelled it.
      if (step === 0 && isNew(command)) {
        expect(toggled([command, command]), `Seed ${seed}, ${command} twice: ${on.text}`).toBe(text)
        if (command !== 'inline_code' && other !== command && isNew(other))
          expect(toggled([command, other, command, other]), `Seed ${seed}, ${command}, ${other}: ${on.text}`).toBe(text)
      }
      text = on.text
    }
  }
}

test('whatever is taken, put in or formatted, two readers see the characters and formats of a plain model', () => {
  for (let seed = 0; seed < 60; seed++) play(seed)
}, 60_000)
