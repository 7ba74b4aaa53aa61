/**
 * A document opens with the beginnings of its very long texts, as far as they fill the window: to lay out the rest takes
 * several times as long. That follows once the window is painted, or with the first event that may need it.
 */
import { sumBy } from 'es-toolkit'
import { tokensToPlainText } from '../inlineRenderer/tokenizer'
import type { IInlineToken, IVornaOptions } from '../types'

const EVENTS = ['keydown', 'beforeinput', 'compositionstart', 'pointerdown', 'contextmenu', 'wheel'] as const
const LISTENER = { capture: true, passive: true }

/** Milliseconds behind the first frame. */
const PAUSE = 50
/** Characters in a line, as text is mostly set. */
const LINE = 100
/** Pictures that are still to come. */
const PICTURE = 10
const BADGE = 3

/** What stands there with its beginning only. */
interface IBegun {
  /** Lets it reach a line of the window. */
  fill(bottom: number): void
  finish(): void
}

const begun = new Set<IBegun>()
let isOpening = false

/** Whatever is drawn meanwhile may begin with its beginning. */
export function whileOpening(draw: () => void) {
  isOpening = true
  try {
    draw()
  } finally {
    isOpening = false
  }
}

export const opensNow = () => isOpening

const isPicture = (token: IInlineToken) =>
  token.type === 'image' || token.type === 'reference_image' || (token.type === 'html_tag' && token.tag === 'img')

/** A command is a sign, unless it says how to set what follows. Of a fraction the longer row counts. */
function roomOfFormula(formula: string): number {
  const signs = formula.replace(/\\[a-z]+ *(?=[{[])/gi, '').replace(/\\[a-z]+/gi, 'x')
  return Math.max(...signs.split('}{').map((row) => row.replace(/[\s{}^_&]/g, '').length))
}

/** In letters. */
function roomOf(token: IInlineToken): number {
  if (token.type === 'inline_math') return roomOfFormula(token.content)
  if (token.type === 'emoji') return 2
  if (isPicture(token)) return PICTURE
  // A badge stands for it.
  if (token.type === 'critic' && token.kind === 'comment') return BADGE
  if (!('children' in token) || !token.children?.length) {
    // Shown as it is written.
    return token.type === 'html_tag' ? token.raw.length : tokensToPlainText([token]).length
  }
  // Annotations stand above their text.
  if (token.type === 'html_tag' && /^r[tp]$/i.test(token.tag)) return 0
  const rest = token.type === 'critic' ? (token.newChildren ?? []) : []
  return sumBy([...token.children, ...rest], roomOf)
}

/**
 * Tells, when it is given the tokens of a text one by one, which of them is likely to reach the end of the window: what
 * was laid out too little for that would be laid out once more.
 */
export function windowFiller({ fontSize, lineHeight }: Pick<IVornaOptions, 'fontSize' | 'lineHeight'>, windows = 1) {
  const needed = (windows * LINE * innerHeight) / (fontSize * lineHeight)
  let room = 0
  return (token: IInlineToken): boolean => {
    const isBreak = token.type.endsWith('_line_break') || (token.type === 'html_tag' && token.tag === 'br')
    if (isBreak) room = (Math.floor(room / LINE) + 1) * LINE
    else room += roomOf(token)
    return room >= needed
  }
}

/** Those that begin only. */
export function finishLater(text: IBegun) {
  if (begun.size === 0) {
    for (const name of EVENTS) window.addEventListener(name, finishTexts, LISTENER)
    requestAnimationFrame(() => setTimeout(finishTexts, PAUSE))
  }
  begun.add(text)
}

export const isBeginning = () => begun.size > 0

/** Lets each text reach a line of the window. */
export function fillWindow(bottom: number) {
  for (const text of begun) text.fill(bottom)
}

/** Whoever measures the document or goes to a place in it calls this first. */
export function finishTexts() {
  if (begun.size === 0) return
  for (const name of EVENTS) window.removeEventListener(name, finishTexts, LISTENER)
  const texts = [...begun]
  begun.clear()
  for (const text of texts) text.finish()
}
