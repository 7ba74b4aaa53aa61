import { type Labels, tokenizer, tokensToPlainText } from '../inlineRenderer/tokenizer'
import type { IBlockState, JSONPath } from '../types'

type Options = { superSubScript: boolean; footnote: boolean; labels?: Labels }
interface IPlace {
  anchor: string
  path: JSONPath
}

const TAG = /<[a-z][a-z\d]*(?:\s[^<>]*)?>/gi
const NAME = /\s(?:id|name)\s*=\s*(?:"([^"]*)"|'([^']*)'|([^\s"'<>]+))/gi
const HTML_HEADING = /<h([1-6])\b[^<>]*>([\s\S]*?)<\/h\1>/gi
const CODE = /(`+)(?!`)[\s\S]*?[^`]\1(?!`)/g

/** A heading's anchor as it is on the web: the letters of every language stay. */
export const toAnchor = (heading: string): string =>
  heading
    .trim()
    .toLowerCase()
    .replace(/[^\p{L}\p{M}\p{N}_\s-]/gu, '')
    .replace(/\s/g, '-')

export function decodeAnchor(anchor: string): string {
  try {
    return decodeURIComponent(anchor)
  } catch {
    return anchor
  }
}

/** What programs make of the same heading differs in its signs, and in the letters that are not English. */
const SPELLINGS: ReadonlyArray<(anchor: string) => string> = [
  (anchor) => anchor,
  toAnchor,
  (anchor) =>
    toAnchor(anchor)
      .replace(/[^\p{L}\p{N}]+/gu, '-')
      .replace(/^-|-$/g, ''),
  (anchor) => toAnchor(anchor).replace(/[^a-z\d]+/g, ''),
]

/** The place that a link within the document leads to. */
export function findPlace<Place extends { anchor: string }>(
  places: readonly Place[],
  anchor: string,
): Place | undefined {
  const wanted = decodeAnchor(anchor)
  for (const spell of SPELLINGS) {
    const spelled = spell(wanted)
    const place = spelled ? places.find((place) => spell(place.anchor) === spelled) : undefined
    if (place) return place
  }
  return undefined
}

/** The path of the text that it leads to. */
export const findAnchor = (states: readonly IBlockState[], anchor: string, options: Options): JSONPath | null =>
  findPlace(listPlaces(states, options), anchor)?.path ?? null

/** What a link to the heading reads. */
export function anchorOf(states: readonly IBlockState[], heading: JSONPath, options: Options): string {
  const key = heading.join()
  // An anchor that stands in the heading or above it may be meant for something else, and go.
  return listPlaces(states, options).findLast(({ path }) => path.join() === key)?.anchor ?? ''
}

/** All that has a name, an id or a heading's words, in document order. */
export function listPlaces(states: readonly IBlockState[], options: Options): IPlace[] {
  const places: IPlace[] = []
  const taken = new Map<string, number>()
  /** Of elements without words: they stand for what follows. */
  let waiting: string[] = []

  const addHeading = (words: string, path: JSONPath) => {
    const base = toAnchor(words)
    let count = taken.get(base) ?? 0
    let anchor = count > 0 ? `${base}-${count}` : base
    while (taken.has(anchor)) anchor = `${base}-${++count}`
    taken.set(base, count + 1)
    if (anchor !== base) taken.set(anchor, 1)
    places.push({ anchor, path })
  }
  const visit = (siblings: readonly IBlockState[], parent: JSONPath) => {
    for (const [offset, state] of siblings.entries()) {
      const own = [...parent, offset]
      if ('children' in state) {
        visit(state.children, [...own, 'children'])
        continue
      }
      const { name, text } = state
      const path = [...own, 'text']
      if (!/^(?:paragraph|html-block|table\.cell|.*-heading)$/.test(name)) continue
      const names = text.includes('<') ? namesIn(name === 'html-block' ? text : text.replace(CODE, '')) : []
      if (
        names.length > 0 &&
        !text
          .replace(TAG, '')
          .replace(/<\/\w+>|<!--[\s\S]*?-->/g, '')
          .trim() &&
        !/<img/i.test(text)
      ) {
        waiting.push(...names)
        continue
      }
      places.push(...[...waiting, ...names].map((anchor) => ({ anchor, path })))
      waiting = []
      if (name.endsWith('-heading')) addHeading(wordsOfHeading(text, options), path)
      else if (/<h[1-6]/i.test(text)) {
        for (const [, , inner = ''] of text.matchAll(HTML_HEADING)) addHeading(inner.replace(/<[^<>]*>/g, ''), path)
      }
    }
  }
  visit(states, [])
  return places
}

const namesIn = (text: string): string[] =>
  [...text.matchAll(TAG)].flatMap(([tag]) => [...tag.matchAll(NAME)].map(([, a, b, c]) => a ?? b ?? c ?? ''))

function wordsOfHeading(text: string, options: Options): string {
  const source = text.replace(/^\s*#{1,6}\s+/, '').trim()
  return tokensToPlainText(tokenizer(source, { hasBeginRules: false, options, labels: options.labels }), false)
}
