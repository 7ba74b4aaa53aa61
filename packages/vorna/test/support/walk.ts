/**
 * What people do to a document, at random: keys, commands, pastes and moves. After each the text that would be saved
 * must read as what is shown, with the author's lines where nothing was edited; all undone, it is the given one.
 */
import diff from 'fast-diff'
import { isSameBlock, saysSame } from '../../src/state/layout/sameBlocks'
import { isBlank, isList, markOf } from '../../src/state/siblings'
import type { IBlockState } from '../../src/types'
import { moveBlock } from '../../src/ui/blockDrag'
import { sameEnds } from '../../src/utils/ranges'
import type { Vorna } from '../../src/vorna'
import { choices } from './choices'
import { clipboardEvent } from './clipboard'

const WORDS = [
  'word',
  ' and ',
  'é',
  '漢字',
  '. ',
  '- ',
  '1. ',
  '# ',
  '> ',
  '**b**',
  '`',
  '$',
  '|',
  '<',
  '[x',
  '---',
  '    ',
  '~~~',
  ':::',
  '[^1]',
  '| a | b |',
  '<div>',
  '&amp;',
  '\\',
  '==',
  '{#id}',
]
/** What people write in source mode, too. */
const LINES = ['', 'words', '# words', '```', '- item', '> quoted', '<!-- a', '$$', '---']
const KEYS = `Enter Enter Enter Backspace Backspace Delete Delete Tab Shift+Tab Shift+Enter Control+Enter Control+Delete
  Control+Backspace ArrowLeft ArrowRight ArrowUp ArrowDown Home End Shift+ArrowDown Shift+ArrowUp Shift+ArrowRight`.split(
  /\s+/,
)
const COMMANDS =
  `paragraph|hr|heading 1|heading 3|mathblock|html|pre|blockquote|ol-order|ul-bullet|ul-task|upgrade heading
  |degrade heading|loose-list-item|reset-to-paragraph`.split(/\s*\|/)
const FORMATS = ['strong', 'em', 'inline_code', 'del', 'link', 'clear']
const PASTES = [
  'words',
  'a\n\nb',
  '- a\n- b',
  '1. x\n2. y',
  '# Head',
  '```\ncode\n```',
  '> q',
  '| a |\n|---|\n| c |',
  'a\nb',
]

/** What a fence says of what stands in it. */
function infoOf(state: IBlockState): string {
  if (state.name === 'code-block') return state.meta.lang
  if (state.name === 'diagram') return state.meta.type
  return state.name === 'math-block' ? 'math' : ''
}

/**
 * The texts of a document, each with the blocks that it stands in. What an item holds goes with it when it is joined or
 * cut in two: with `hasItems` the items around a text are told by how they begin.
 */
const textsIn = (states: readonly IBlockState[], hasItems = false, around = ''): string[] =>
  states.flatMap((state) => {
    if (isBlank(state)) return []
    const item = hasItems && state.name.endsWith('list-item') ? textsIn([state])[0] : ''
    const place = `${around} ${state.name}${isList(state) ? markOf(state) : item}`
    if ('text' in state) return `${place}\n${infoOf(state)}\n${state.text}`
    return state.name === 'table'
      ? textsIn(state.children.flatMap((row) => row.children)).join('\n')
      : textsIn(state.children, hasItems, place)
  })

const itemsIn = (states: readonly IBlockState[]) => JSON.stringify(states).split('"list-item"').length

const wordsOf = (line: string) =>
  line
    .replaceAll('\\', '')
    .replace(/^(?:(?:[\s>*+-]|\[\^[^\]]+\]:)*\d+[.)])+/, '')
    .replace(/\[[xX]\]|\[\^[^\]]+\]:|[^\p{L}\p{N}]/gu, '')

/** The lines that are in one text and not in the other, wherever they stand there. */
function goneLines(before: string, after: string): string[] {
  const lines = [...new Set(`${before}\n${after}`.split('\n'))]
  const signs = new Map(lines.map((line, index) => [line, String.fromCharCode(0x4e00 + index)]))
  const [from = '', to = ''] = [before, after].map((text) =>
    text
      .split('\n')
      .map((line) => signs.get(line))
      .join(''),
  )
  const changes = diff(from, to)
  const added = new Set(changes.flatMap(([kind, some]) => (kind === diff.INSERT ? [...some] : [])))
  return changes.flatMap(([kind, some]) =>
    kind === diff.DELETE
      ? [...some].filter((sign) => !added.has(sign)).map((sign) => lines[sign.charCodeAt(0) - 0x4e00] ?? '')
      : [],
  )
}

/** The outermost blocks that a text is read as, and those that are shown in their place. */
function differing(read: readonly IBlockState[], shown: readonly IBlockState[]): string {
  const { start, end } = sameEnds(read, shown, isSameBlock)
  return [read, shown].map((states) => JSON.stringify(states.slice(start, states.length - end))).join('\n')
}

/** HTML, definitions and markers that are just being typed are read again when the caret leaves them. */
const UNFINISHED = /^\s*(?:\[.+\]:|<|[-+*]\s*$|\d+[.)]\s*$)/

function whenRead(states: readonly IBlockState[], read: (state: IBlockState) => IBlockState[]): IBlockState[] {
  return states.flatMap((state) => {
    const text = textsIn([state]).at(-1)?.split('\n').slice(2).join('\n') ?? ''
    // An item is written with its list alone.
    const isWritten = state.name === 'paragraph' || (/^\W*$/.test(text) && !state.name.endsWith('list-item'))
    const isUnfinished = UNFINISHED.test(text) && isWritten
    // Its own last line ends front matter, wherever that is typed.
    const isEnded = state.name === 'frontmatter' && /^(?:---|\+{3}|;{3})$/m.test(state.text)
    if (isUnfinished || isEnded || state.name === 'html-block' || state.name === 'thematic-break') return read(state)
    if (!('children' in state) || state.name === 'table') return [state]
    return [Object.assign({}, state, { children: whenRead(state.children, read) })]
  })
}

/** Throws with what was done. `press` takes a character or a key such as "Shift+Tab", and waits for the next frame. */
export async function walk(vorna: Vorna, seed: number, steps: number, press: (key: string) => Promise<void>) {
  const { below, pick } = choices(seed)
  const { jsonState, history, scrollPage, clipboard } = vorna.editor
  if (!scrollPage) throw new Error('The engine did not start')
  const write = (states: readonly IBlockState[]) => jsonState.getMarkdownFromState(states)
  const done: string[] = []
  let copied = ''

  /** Not within a character. */
  const offsetIn = (text: string, start = 0) => {
    const offset = start + below(Math.max(0, text.length - start) + 1)
    return /^[\udc00-\udfff]/.test(text.slice(offset)) ? offset - 1 : offset
  }
  const place = () => {
    const content = pick(scrollPage.drawnContents())
    const offset = offsetIn(content.text, content.wordsOffset)
    content.setCursor(offset, offset, true)
    return `${content.text.slice(0, offset)}‸${content.text.slice(offset)}`
  }
  const select = () => {
    const contents = scrollPage.drawnContents()
    const first = below(contents.length)
    const ends = [first, Math.min(first + below(4), contents.length - 1)].map((index) => {
      const block = contents[index]!
      return { block, path: block.path, offset: offsetIn(block.text) }
    })
    vorna.editor.selection.setSelection(ends[0]!, ends[1]!)
    return `select ${ends.map(({ path, offset }) => [...path, offset].join('.')).join(' to ')}`
  }
  const type = async () => {
    const word = pick(WORDS)
    for (const sign of word) await press(sign)
    return JSON.stringify(word)
  }
  const pressKey = async () => {
    const key = pick(KEYS)
    await press(key)
    return key
  }
  const acts: Array<() => string | Promise<string>> = [
    ...Array.from({ length: 12 }, () => type),
    ...Array.from({ length: 10 }, () => pressKey),
    place,
    select,
    select,
    () => {
      const start = vorna.getStart(null)
      const lines = vorna.getText().split('\n')
      const [at, line] = [below(lines.length), pick(LINES)]
      lines.splice(at, below(2), line)
      vorna.takeSteps(start, { done: [lines.join('\n')], undone: [] })
      return `source ${at} ${JSON.stringify(line)}`
    },
    () => {
      const name = pick(COMMANDS)
      vorna.updateParagraph(name)
      return name
    },
    () => {
      const name = pick(FORMATS)
      vorna.format(name)
      return name
    },
    () => {
      const name = pick(['duplicate', 'deleteParagraph', 'insertParagraph', 'undo'] as const)
      vorna[name]()
      return name
    },
    () => {
      const [block, target] = [pick([...scrollPage.children]), pick([...scrollPage.children])]
      if (block === target || block.is('frontmatter') || target.is('frontmatter')) return ''
      const name = `move ${scrollPage.offset(block)} to ${scrollPage.offset(target)}`
      moveBlock(block, { target, position: pick(['up', 'down'] as const) })
      return name
    },
    () => {
      const event = clipboardEvent('cut', {})
      vorna.domNode.dispatchEvent(event)
      copied = event.clipboardData?.getData('text/plain') || copied
      return 'cut'
    },
    async () => {
      const text = (below(2) === 0 && copied) || pick(PASTES)
      await clipboard.pasteHandler(clipboardEvent('paste', { text }))
      return `paste ${JSON.stringify(text)}`
    },
  ]

  const given = vorna.getText()
  const givenLines = new Set(given.split('\n').map((line) => line.trim()))
  let [saved, before] = [given, jsonState.state]
  const fail = (what: string, text: string) => {
    throw new Error(`${what}\n${done.join(' · ')}\n--- before\n${saved}\n--- after\n${text}`)
  }
  done.push(place())
  for (let step = 0; step < steps; step++) {
    done.push(await pick(acts)())
    await press('')
    vorna.settle()
    const [text, { state }] = [vorna.getText(), jsonState]
    const again = jsonState.markdownToState(text)
    const shown = whenRead(jsonState.dialect.hide?.(state) ?? state, (block) =>
      jsonState.markdownToState(write([block])),
    )
    if (!saysSame(again, state) && !saysSame(again, shown))
      fail(`The text says something else\n${differing(again, shown)}`, text)

    // What belongs to the edit, stands beside it, or changes for the writer too.
    const hasOthers = itemsIn(before) !== itemsIn(state)
    const { start, end } = sameEnds(textsIn(before, hasOthers), textsIn(state, hasOthers))
    const [old, next] = [textsIn(before), textsIn(state)]
    const near = [old, next].flatMap((all) => all.slice(Math.max(0, start - 1), all.length - end + 1))
    // What kept the author's own lines away may be gone.
    const returned = goneLines(text, saved).filter((line) => givenLines.has(line.trim()))
    const known = [...near.join('\n').split('\n'), ...goneLines(write(before), write(state)), ...returned]
      .map(wordsOf)
      .filter(Boolean)
    const foreign = goneLines(saved, text).filter((line) => {
      const words = wordsOf(line)
      return words && !known.some((some) => words.endsWith(some) || some.endsWith(words))
    })
    if (foreign.length > 0) fail(`Other lines have changed: ${foreign.join('\n')}`, text)
    saved = text
    before = state
  }
  while (history.canUndo) vorna.undo()
  if (vorna.getText() !== given) fail('All undone, it is another text', vorna.getText())
}
