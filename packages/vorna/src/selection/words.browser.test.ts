/*
 * Compares word-wise keys in the editor with the same keys in a textarea that holds the text as it
 * is seen. Each of the 40 rounds joins random pieces into a line, puts the caret at the same gap
 * in both, and presses one key combination. The editor's Markdown and the field's value then both
 * go through read and must be equal.
 */
import { afterEach, expect, it } from 'vitest'
import { mount, nextFrame, unmountAll } from '../../test/support/editor'

afterEach(unmountAll)

/** What stands for a thing in a field of plain text. */
const THING = '\ufffc'
const PIECES = [
  ['**bold words**', 'bold words'],
  ['te**xt**', 'text'],
  ['~~gone~~', 'gone'],
  ['`code a`', 'code a'],
  ['[a link](https://a.b/c)', 'a link'],
  ['<kbd>key</kbd>', 'key'],
  ['plain, and', 'plain, and'],
  ['$\\frac{1}{2}$', THING],
  [':smile:', THING],
  ['[^1]', THING],
] as const

/**
 * Things go first, because the later step strips the bracket by which [^1] is known. Runs of
 * blanks become one, so a removed word leaves no difference in spacing.
 */
const read = (markdown: string) =>
  markdown
    .replace(/\[\^1\]|\$[^$]+\$|:smile:/g, THING)
    .replace(/\]\(https:[^)]*\)|<\/?kbd>|[*~`[]/g, '')
    .replace(/\s+/g, ' ')
    .trim()

/** The same numbers each time. */
function choices(seed: number) {
  let state = seed
  return <T>(list: readonly T[]): T => {
    // The modulus is a power of two, so the low bits repeat quickly; the division by 65536 drops
    // them.
    state = (state * 1103515245 + 12345) % 2147483648
    return list[Math.floor(state / 65536) % list.length]!
  }
}

/**
 * Each fits between the braces of the key string below, which is why the Shift entries lack their
 * outermost ones.
 */
const KEYS = [
  'ArrowLeft',
  'ArrowRight',
  'Backspace',
  'Delete',
  'Shift>}{ArrowLeft}{/Shift',
  'Shift>}{ArrowRight}{/Shift',
]

it('keys that go by words do to what is seen what they do in a field of plain text', async () => {
  const choose = choices(7)
  const field = document.createElement('textarea')
  document.body.append(field)
  for (let round = 0; round < 40; round++) {
    const parts = [['so', 'so'] as const, choose(PIECES), choose(PIECES), choose(PIECES), ['on', 'on'] as const]
    // From 1 to 4 of the five parts stand before the caret, so neither side is ever empty.
    const at = choose([1, 2, 3, 4])
    const join = (side: 0 | 1) => parts.map((part) => part[side])
    // The x that is typed last shows where the caret went, or replaces what was selected.
    const key = `{Control>}{${choose(KEYS)}}{/Control}x`
    const [before, after] = [join(0).slice(0, at).join(' '), join(0).slice(at).join(' ')]

    field.value = join(1).join(' ')
    const place = join(1).slice(0, at).join(' ').length
    field.focus()
    field.setSelectionRange(place, place)
    const editor = mount(`${before}| ${after}\n\n[^1]: n`, { footnote: true })
    await editor.press(key)
    const [written = ''] = editor.markdown.split('\n\n')
    editor.destroy()

    field.focus()
    await nextFrame()
    await editor.press(key)
    expect(read(written), `${before}| ${after} ${key}`).toBe(read(field.value))
  }
  field.remove()
})
