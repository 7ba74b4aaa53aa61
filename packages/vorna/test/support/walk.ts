/**
 * What people do to a document, at random: keys, commands, pastes and moves. After each the text that would be saved
 * must read as what is shown, with the author's lines where nothing was edited; all undone, it is the given one.
 */
import diff from 'fast-diff'
import type { Vorna } from '../../src'
import { saysSame } from '../../src/state/layout/sameBlocks'
import type { IBlockState } from '../../src/types'
import { moveBlock } from '../../src/ui/blockDrag'
import { sameEnds } from '../../src/utils/ranges'
import { choices } from './choices'
import { clipboardEvent } from './clipboard'

const WORDS = [
  'word',
  ' and ',
  'é',
  '漢字',
  '. ',
  's',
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
  '(',
  '"',
  '    ',
]
const KEYS = [
  'Enter',
  'Enter',
  'Enter',
  'Backspace',
  'Backspace',
  'Delete',
  'Delete',
  'ArrowLeft',
  'ArrowRight',
  'ArrowUp',
  'ArrowDown',
  'Home',
  'End',
  'Tab',
  'Shift+Tab',
  'Shift+Enter',
  'Control+Enter',
  'Shift+ArrowDown',
  'Shift+ArrowUp',
  'Shift+ArrowRight',
  'Control+Backspace',
  'Control+Delete',
]
const COMMANDS = [
  'paragraph',
  'hr',
  'heading 1',
  'heading 3',
  'mathblock',
  'html',
  'pre',
  'blockquote',
  'ol-order',
  'ul-bullet',
  'ul-task',
  'upgrade heading',
  'degrade heading',
  'loose-list-item',
  'reset-to-paragraph',
]
const FORMATS = ['strong', 'em', 'inline_code', 'del', 'link', 'clear']
const PASTES = [
  'words',
  'a\n\nb',
  '- a\n- b',
  '1. x\n2. y',
  '# Head',
  '```\ncode\n```',
  '> q',
  '| a | b |\n|---|---|\n| c | d |',
  'a\nb',
  '- a\n  - b\n\n  c\n- d',
]

export interface IFailure {
  kind: string
  done: string[]
  before: string
  after: string
  detail?: string
}

const linesChanged = (before: string, after: string): { out: string[]; in: string[] } => {
  // Each line as one character.
  const known = new Map<string, string>()
  const encode = (text: string) =>
    text
      .split('\n')
      .map((line) => {
        if (!known.has(line)) known.set(line, String.fromCharCode(0x4e00 + known.size))
        return known.get(line)
      })
      .join('')
  const [from, to] = [encode(before), encode(after)]
  const lines = [...known.keys()]
  const result = { out: [] as string[], in: [] as string[] }
  for (const [kind, text] of diff(from, to)) {
    const some = [...text].map((sign) => lines[sign.charCodeAt(0) - 0x4e00]!)
    if (kind < 0) result.out.push(...some)
    if (kind > 0) result.in.push(...some)
  }
  return result
}

const leaves = (states: readonly IBlockState[]): string[] =>
  states.flatMap((state) => ('children' in state ? leaves(state.children) : `${state.name}\n${state.text}`))

const wordsOf = (line: string) => line.replace(/[^\p{L}\p{N}]|^[\s>*+-]*\d+[.)]|\[[xX]\]|\[\^[^\]]+\]:/gu, '')

/** Of the lines that are gone, those that are neither of an edited text nor of one beside it, nor changed for the writer. */
function foreignLines(
  gone: string[],
  before: readonly IBlockState[],
  state: readonly IBlockState[],
  usual: string[],
): string[] {
  const [old, next] = [leaves(before), leaves(state)]
  const { start, end } = sameEnds(old, next)
  const touched = [old, next].flatMap((all) => all.slice(Math.max(0, start - 1), all.length - end + 1)).join('\n')
  const known = [...touched.split('\n'), ...usual].map(wordsOf).filter(Boolean)
  return gone.filter((line) => {
    const words = wordsOf(line)
    return words && !known.some((some) => words.endsWith(some) || some.endsWith(words))
  })
}

/** HTML and definitions that are just being typed are read again when the caret leaves them. */
function expected(states: readonly IBlockState[], read: (text: string) => IBlockState[]): IBlockState[] {
  return states.flatMap((state) => {
    if ('children' in state && state.name !== 'table')
      return [Object.assign({}, state, { children: expected(state.children, read) })]
    const isOwn = state.name === 'html-block' || (state.name === 'paragraph' && /^\s*(?:\[.+\]:|<)/.test(state.text))
    return isOwn ? read((state as { text: string }).text) : [state]
  })
}

export async function walk(
  vorna: Vorna,
  given: string,
  seed: number,
  steps: number,
  press: (key: string) => Promise<void>,
  frame: () => Promise<void>,
): Promise<IFailure | null> {
  const { below, pick } = choices(seed)
  const { jsonState, history } = vorna.editor
  const page = vorna.editor.scrollPage!
  const done: string[] = []
  const settles = below(2) === 0
  const write = (states: readonly IBlockState[]) => jsonState.getMarkdownFromState(states)
  const place = () => {
    const content = pick(page.drawnContents())
    const offset = Math.min(
      content.text.length,
      content.wordsOffset + below(content.text.length - content.wordsOffset + 1),
    )
    content.setCursor(offset, offset, true)
    done.push(`${content.text.slice(0, offset)}‸${content.text.slice(offset)}`)
  }
  let clip = ''
  const act = async () => {
    const kind = below(40)
    if (kind < 16) {
      const word = pick(WORDS)
      done.push(JSON.stringify(word))
      for (const sign of word) await press(sign)
    } else if (kind < 30) {
      const key = pick(KEYS)
      done.push(key)
      await press(key)
    } else if (kind < 32) {
      const name = pick(COMMANDS)
      done.push(`command ${name}`)
      vorna.updateParagraph(name)
    } else if (kind === 32) {
      const name = pick(FORMATS)
      done.push(`format ${name}`)
      vorna.format(name)
    } else if (kind === 33) {
      const name = pick(['duplicate', 'deleteParagraph', 'insertParagraph'] as const)
      done.push(name)
      vorna[name]()
    } else if (kind === 34) {
      const blocks = [...page.children]
      const [block, target] = [pick(blocks), pick(blocks)]
      const position = pick(['up', 'down'] as const)
      if (block === target || block.is('frontmatter') || target.is('frontmatter')) return
      done.push(`move ${page.offset(block)} ${position} ${page.offset(target)}`)
      moveBlock(block, { target, position })
    } else if (kind === 35) {
      const event = clipboardEvent('cut', {})
      vorna.domNode.dispatchEvent(event)
      clip = event.clipboardData?.getData('text/plain') || clip
      done.push(`cut ${JSON.stringify(clip)}`)
    } else if (kind < 38) {
      const text = (below(2) === 0 && clip) || pick(PASTES)
      done.push(`paste ${JSON.stringify(text)}`)
      await vorna.editor.clipboard.pasteHandler(clipboardEvent('paste', { text }))
    } else if (kind === 38) {
      done.push('undo')
      vorna.undo()
    } else place()
  }

  let saved = vorna.getText()
  let before = jsonState.state
  if (saved !== given) return { kind: 'given', done, before: given, after: saved }
  place()
  await frame()
  for (let step = 0; step < steps; step++) {
    await act()
    await frame()
    if (settles) vorna.settle()
    vorna.flush()
    const state = jsonState.state
    const text = vorna.getText()
    const fail = (kind: string, detail?: string) => ({ kind, done, before: saved, after: text, detail })
    const again = jsonState.markdownToState(text)
    if (
      !saysSame(again, state) &&
      !saysSame(
        again,
        expected(jsonState.dialect.hide?.(state) ?? state, (text) => jsonState.markdownToState(text)),
      )
    ) {
      const written = write(state)
      const isWriters = saysSame(again, jsonState.markdownToState(written))
      return fail(
        isWriters ? 'read-writer' : 'READ',
        `${JSON.stringify(state)}\n${JSON.stringify(again)}\nwriter:\n${written}`,
      )
    }
    const foreign = foreignLines(
      linesChanged(saved, text).out,
      before,
      state,
      linesChanged(write(before), write(state)).out,
    )
    if (foreign.length > 0) return fail('LINES', `${foreign.join('\n')}\n@@@${JSON.stringify([before, state])}`)
    saved = text
    before = state
  }
  while (history.canUndo) vorna.undo()
  const last = vorna.getText()
  if (last !== given) return { kind: 'UNDO', done, before: given, after: last }
  return null
}
