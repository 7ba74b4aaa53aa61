/** What stands between the parentheses of links and images, and where a bare address ends. */
import { characterOf } from './rules'

/** A source without blanks, and a title behind it: only these may stand on lines of their own. */
const STRICT =
  /\(\s*(?:<(?:[^<>\n\\]|\\.)*>|(?:[^\s()\\<]|\\.|\((?:[^\s()\\]|\\.|\((?:[^\s()\\]|\\.)*\))*\))(?:[^\s()\\]|\\.|\((?:[^\s()\\]|\\.|\((?:[^\s()\\]|\\.)*\))*\))*)(?:\s+(?:"(?:[^"\\]|\\[\s\S])*"|'(?:[^'\\]|\\[\s\S])*'|\((?:[^()\\]|\\[\s\S])*\)))?\s*\)/y

/**
 * Where the parentheses end that begin at a place: at the first ")" that closes nothing inside them, or at the last one
 * of the line. Null when that is nowhere.
 */
export function findDestination(text: string, start: number): number | null {
  STRICT.lastIndex = start
  if (STRICT.test(text)) return STRICT.lastIndex
  let level = 0
  let last: number | null = null
  if (!text.includes(')', start)) return last
  for (let index = start; index < text.length; index++) {
    const char = text.charAt(index)
    if (char === '\n') break
    if (char === '\\') index++
    else if (char === '(') level++
    else if (char === ')') {
      last = index + 1
      if (--level === 0) break
    }
  }
  return last
}

/** An empty quoted title stays part of the source. */
export function parseSrcAndTitle(written: string): { src: string; title: string } {
  const text = written.trim()
  // Between these, blanks belong to the source.
  const enclosed = /^<([^<>\n]*)>(?:\s+([\s\S]*))?$/.exec(text)
  const rest = enclosed ? (enclosed[2] ?? '') : text.replace(/^\S+\s*/, '')
  const [, , quoted, bracketed] = /^(?:(["'])([\s\S]*)\1|\(([^()]*)\))$/.exec(rest) ?? []
  const title = quoted || bracketed || ''
  if (enclosed) return { src: enclosed[1] ?? '', title }
  return { src: title ? text.slice(0, text.length - rest.length).trim() : text, title }
}

/** Where an address leads that is written with escaped signs and character references. A folder's "..\\" stays. */
export const readAddress = (written: string): string =>
  written
    .replace(/\\(?!\.{1,2}[\\/])([!-/:-@[-`{-~])/g, '$1')
    .replace(/&(?:#x?)?[a-z\d]+;/gi, (reference) => characterOf(reference) ?? reference)

/** Where a bare address ends at the latest: at a tag, a review mark or a bracket that closes nothing in it. */
function addressEnd(text: string): number {
  const next = text.search(/<|\{(?:\+\+|--|~~|==|>>)/)
  const end = next < 0 ? text.length : next
  let level = 0
  for (let index = 0; index < end; index++) {
    const char = text.charAt(index)
    if (char === '[') level++
    else if (char === ']' && --level < 0) return index
  }
  return end
}

/** A bare address without the punctuation of the sentence around it. */
export function trimAutoLinkExtent(text: string): string {
  let end = addressEnd(text)
  let closing = 0
  for (const char of text.slice(0, end)) {
    if (char === ')') closing++
    else if (char === '(') closing--
  }
  while (end > 0) {
    const last = text.charAt(end - 1)
    if ('?!.,:*_~"\'”’»'.includes(last)) {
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
