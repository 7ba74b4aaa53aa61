/** The addresses of the pictures and links that a text names, for a document that moves away from them. */

import { FORMATTED_BLOCKS } from '../block/kinds'
import { tokenizer } from '../inlineRenderer/tokenizer'
import type { IInlineToken } from '../types'
import { giveData, holdData } from './heldData'
import { Layout } from './layout/authorsText'
import { type IMarkdownToStateOptions, MarkdownToState } from './markdownToState'
import { type Rewrite, rewriteBlock } from './rewriteBlock'
import { ExportMarkdown } from './stateToMarkdown'

type Change = (address: string) => string

/** Each once, as it is written. What stands in code, formulas and comments names nothing. */
export function findAddresses(markdown: string, options?: Partial<IMarkdownToStateOptions>): string[] {
  const found = new Set<string>()
  // Returns the address unchanged, so rewriteBlock serves here as a mere walk over the text.
  const note = (address: string) => {
    found.add(address)
    return address
  }
  for (const state of new MarkdownToState(options).generate(markdown)) rewriteBlock(state, addressRewrite(note))
  return [...found]
}

/** The text with other addresses, and everything else in it as it was. */
export function changeAddresses(markdown: string, change: Change, options?: Partial<IMarkdownToStateOptions>): string {
  const reader = new MarkdownToState(options)
  const writer = new ExportMarkdown({ keepsNames: true, reader })
  const text = holdData(markdown)
  const states = reader.generate(text)
  // The layout is taken from the states before any address changes, and only then given the
  // rewritten ones. The text was parsed in its held form, so the writer's output is put into that
  // form too; giveData undoes it once, at the end.
  const layout = Layout.of(text, states, {
    read: (some) => reader.readSources(some),
    write: (some) => holdData(writer.generate(some)),
  })
  return giveData(layout.after(states.map((state) => rewriteBlock(state, addressRewrite(change)))).text)
}

/**
 * Formatted text is tokenized and an HTML block is searched by pattern. Any other block comes back
 * untouched.
 */
export const addressRewrite =
  (change: Change): Rewrite =>
  (text, { name }) => {
    if (FORMATTED_BLOCKS.has(name)) return changeInText(text, change)
    return name === 'html-block' ? changeInHtml(text, change) : text
  }

function changeInText(text: string, change: Change): string {
  let changed = text
  // From the end on, so that the places before it hold.
  for (const { start, address } of placesIn(tokenizer(text)).sort((a, b) => b.start - a.start)) {
    // An address that starts with < is a whole opening tag, in which the attributes have still to
    // be found.
    const next = address.startsWith('<') ? changeInHtml(address, change) : change(address)
    changed = changed.slice(0, start) + next + changed.slice(start + address.length)
  }
  return changed
}

interface IPlace {
  start: number
  /** Or the tag that holds it. */
  address: string
}

/**
 * Places come out nested ones first and not by position, so changeInText has to sort them. A
 * picture inside a link gives two places, one for each address.
 */
function placesIn(tokens: readonly IInlineToken[]): IPlace[] {
  return tokens.flatMap((token): IPlace[] => {
    const { start, end } = token.range
    const inside = 'children' in token && token.children ? placesIn(token.children) : []
    switch (token.type) {
      case 'image':
      case 'link': {
        const [written, address] =
          token.type === 'image' ? [token.srcAndTitle, token.src] : [token.hrefAndTitle, token.href]
        // Counted back from the closing parenthesis. For [a](b.md "t") the end is 13 and the
        // written part has 8 units, so it starts at 13 - 1 - 0 - 8 = 4. The indexOf below then
        // skips whatever precedes the address in it, and an empty address gives no place.
        const destination = end - 1 - token.backlash.second.length - written.length
        return address ? [...inside, { start: destination + written.indexOf(address), address }] : inside
      }
      case 'reference_definition': {
        const { leftBracket, label, backlash, rightBracket, leftHrefMarker, href } = token
        const before = leftBracket + label + backlash + rightBracket + leftHrefMarker
        return [{ start: start + before.length, address: href }]
      }
      case 'html_tag':
        return [...inside, { start, address: token.openTag }]
      case 'critic':
        return [...inside, ...placesIn(token.newChildren ?? [])]
      default:
        return inside
    }
  })
}

/**
 * Comments are the first alternative, so an address in one is swallowed with it; an unclosed
 * comment runs to the end. The lookbehind wants a tag's start and a blank before the name, which
 * rules out data-src. Only quoted values match, closed by the same quote that opened them.
 */
const COMMENT_OR_ADDRESS = /<!--[\s\S]*?(?:-->|$)|(?<=<[a-z][^<>]*\s)(src|href)(\s*=\s*)(["'])(.*?)\3/gi

function changeInHtml(html: string, change: Change): string {
  // A matched comment has no name and is put back whole.
  return html.replace(COMMENT_OR_ADDRESS, (whole, name?: string, sign = '', quote = '', address = '') =>
    name ? name + sign + quote + change(address) + quote : whole,
  )
}
