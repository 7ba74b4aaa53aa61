/** What stands between the parentheses of links and images, and where a bare address ends. */
import { characterOf } from './rules'

/** The first closing character that closes nothing; -1 when all are balanced. */
function findClosingBracket(text: string, [open, close]: readonly [string, string]): number {
  if (!text.includes(close)) return -1
  let level = 0
  for (let index = 0; index < text.length; index++) {
    const char = text.charAt(index)
    if (char === '\\') index++
    else if (char === open) level++
    else if (char === close && --level < 0) return index
  }
  return -1
}

interface IDestination {
  /** Of the whole link or image. */
  length: number
  text: string
  backlash: string
}

/** Patterns take the last ")" of the line; a link ends at the first that closes nothing inside it. */
export function correctUrl({ length, text, backlash }: IDestination): IDestination {
  const end = findClosingBracket(text, ['(', ')'])
  if (end < 0) return { length, text, backlash }
  const inside = text.slice(0, end)
  const kept = inside.replace(/\\+$/, '')
  return {
    length: length - (text.length - end) - backlash.length,
    text: kept,
    backlash: inside.slice(kept.length),
  }
}

/** An empty quoted title stays part of the source. */
export function parseSrcAndTitle(written: string): { src: string; title: string } {
  const text = written.trimStart()
  // Between these, blanks belong to the source.
  const enclosed = /^\s*<([^<>\n]*)>(?:\s+(["'])([\s\S]*)\2)?\s*$/.exec(text)
  if (enclosed) return { src: enclosed[1] ?? '', title: enclosed[3] ?? '' }
  if (text.split(/\s+/).length === 1) return { src: text.trim(), title: '' }
  const candidate = text.replace(/[^ ]+ */, '')
  const title = /^(["'])([\s\S]*)\1$/.exec(candidate)?.[2] ?? ''
  const src = title ? text.slice(0, text.length - candidate.length) : text
  return { src: src.trim(), title }
}

/** Where an address leads that is written with escaped signs and character references. A folder's "..\\" stays. */
export const readAddress = (written: string): string =>
  written
    .replace(/\\(?!\.{1,2}[\\/])([!-/:-@[-`{-~])/g, '$1')
    .replace(/&(?:#x?)?[a-z\d]+;/gi, (reference) => characterOf(reference) ?? reference)

/** A bare address without the punctuation of the sentence around it. */
export function trimAutoLinkExtent(text: string): string {
  // A tag ends it, and so does a review mark.
  const next = text.search(/<|\{(?:\+\+|--|~~|==|>>)/)
  let end = next < 0 ? text.length : next
  let closing = 0
  for (const char of text.slice(0, end)) {
    if (char === ')') closing++
    else if (char === '(') closing--
  }
  while (end > 0) {
    const last = text.charAt(end - 1)
    if ('?!.,:*_~"\''.includes(last)) {
      end--
    } else if (last === ')' && closing > 0) {
      closing--
      end--
    } else if (last === ';') {
      const entity = /&[a-z\d]+;$/i.exec(text.slice(0, end))
      end = entity?.index ?? end - 1
    } else break
  }
  return text.slice(0, end)
}
