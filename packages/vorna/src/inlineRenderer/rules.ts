/**
 * The tables of the inline syntax. Each pattern is for the start of the text that is left; its named groups
 * are the fields of the token it makes.
 */
import { characterEntities } from 'character-entities'
import htmlTags from '../data/html-tags.json'
import data from '../data/inline-rules.json'
import type { CriticKind } from '../types'

interface IPattern {
  source: string
  flags: string
}
const pattern = ({ source, flags }: IPattern) => new RegExp(source, flags)

function patterns<K extends string>(table: Record<K, IPattern>): Readonly<Record<K, RegExp>> {
  const entries = Object.entries<IPattern>(table).map(([name, rule]) => [name, pattern(rule)])
  return Object.fromEntries(entries)
}

/** For the start of a block's text only. */
export const beginRules = patterns(data.beginRules)
const endRules = patterns(data.endRules)
const commonMarkRules = patterns(data.commonMarkRules)
const gfmRules = patterns(data.gfmRules)
export const inlineExtensionRules = patterns(data.inlineExtensionRules)
export const criticMarkupRules = patterns(data.criticMarkupRules)

export const inlineRules = {
  ...endRules,
  ...commonMarkRules,
  ...gfmRules,
  ...inlineExtensionRules,
  ...criticMarkupRules,
}
export type InlineRule = keyof typeof inlineRules

/** In the order in which they are tried. */
export const CRITIC_KINDS = data.criticKinds as readonly CriticKind[]

// Each class is for one whole character. Punctuation is frozen at Unicode 8.0, so that no document changes its
// emphasis with the browser's version, and leaves out the backslash.
export const UNICODE_WHITESPACE_REG = pattern(data.characterClasses.whiteSpace)
export const PUNCTUATION_REG = pattern(data.characterClasses.punctuation)
export const CJK_REG = pattern(data.characterClasses.cjk)

/** The attributes that an inline HTML tag keeps. */
export const WHITELIST_ATTRIBUTES: ReadonlySet<string> = new Set(htmlTags.allowedAttributes)
/** A tag whose name holds one of these words anywhere is text. */
export const disallowedHtmlTag = new RegExp(htmlTags.refusedTagWords.join('|'), 'i')

/** The tags that show nothing by themselves, in small letters: only what stands in them is to be read. */
export const SILENT_HTML_TAGS: ReadonlySet<string> = new Set(htmlTags.silentTags)

/** What a reference stands for, by its name or its number; nothing when there is no such character. */
export function characterOf(reference: string): string | undefined {
  const [, hex, decimal] = /^&#(?:x([\da-f]+)|(\d+));$/i.exec(reference) ?? []
  const name = reference.slice(1, -1)
  if (!hex && !decimal) return Object.hasOwn(characterEntities, name) ? characterEntities[name] : undefined
  const code = hex ? Number.parseInt(hex, 16) : Number(decimal)
  return code > 0 && code <= 0x10ffff ? String.fromCodePoint(code) : '\ufffd'
}
