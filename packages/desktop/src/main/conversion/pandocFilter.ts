import type { PlacedPicture } from './exportPictures'
import document from './filters/document.lua?raw'
import html from './filters/html.lua?raw'
import pictureFilter from './filters/pictures.lua?raw'
import tables from './filters/tables.lua?raw'
import texts from './filters/texts.lua?raw'

/** In pandoc's language, whatever it holds. */
export const quote = (data: string | Buffer): string =>
  `"${[...Buffer.from(data)].map((byte) => `\\x${byte.toString(16).padStart(2, '0')}`).join('')}"`

/** Long addresses would take long. */
const tableOf = (pictures: ReadonlyMap<string, PlacedPicture>): string => {
  const entries = [...pictures].map(([key, { src, width = 'nil', height = 'nil', shownWidth, depth = 0 }]) => {
    const shown = shownWidth ? quote(`${shownWidth}px`) : 'nil'
    const picture = `src = ${quote(src)}, width = ${width}, height = ${height}, shownWidth = ${shown}, depth = ${depth}`
    return `  [${quote(key)}] = { ${picture} },\n`
  })
  return `{\n${entries.join('')}}`
}

/**
 * Pandoc gives each reference a note of its own. Where several lead to the same one, a number between two signs at its
 * start tells so.
 */
export function markSharedNotes(markdown: string): string {
  const counts = new Map<string, number>()
  // At the start of a line, a colon makes it the note itself.
  for (const [, start, label = '', colon] of markdown.matchAll(/(^ {0,3})?\[\^([^\]\s]+)\](:)?/gm))
    if (start === undefined || !colon) counts.set(label, (counts.get(label) ?? 0) + 1)
  const shared = [...counts].flatMap(([label, count]) => (count > 1 ? label : []))
  if (shared.length === 0) return markdown
  return markdown.replace(/^ {0,3}\[\^([^\]\s]+)\]:[ \t]+(?=[\p{L}\p{N}])/gmu, (start, label) => {
    const number = shared.indexOf(label)
    return number < 0 ? start : `${start}\uFDD0${number}\uFDD1 `
  })
}

interface FilterOptions {
  /** Pandoc's name of what the document becomes in the end. */
  format: string
  title: string
  sharesNotes?: boolean
  isRightToLeft?: boolean
  linkSchemes?: readonly string[]
  /** The folder that the addresses of the pictures are written to, each into a file that is called by its hash. */
  wanted: string
  /** By those hashes. Without them, a document that has pictures comes out empty. */
  pictures?: ReadonlyMap<string, PlacedPicture>
  /** By the hashes of their kind and their source. */
  diagrams?: ReadonlyMap<string, PlacedPicture>
}

/**
 * What pandoc's reader leaves out: numbers stay numbers in nested lists, what the editor writes as HTML within a line
 * keeps its look in formats that know no HTML, and so do tables in HTML; code and formulas in cells show no backslash
 * that only keeps a bar from ending the cell, columns are as wide as their words need, pictures have the size that they
 * have in the window and fit on the sheet, and diagrams come as the pictures that were drawn of them. What acts, and
 * what nobody has looked at, stays behind.
 */
export const pandocFilter = ({
  format,
  title,
  sharesNotes = false,
  isRightToLeft = false,
  linkSchemes = [],
  wanted,
  pictures,
  diagrams = new Map(),
}: FilterOptions): string =>
  [
    `local FORMAT = ${quote(format)}`,
    `local TITLE = ${quote(title)}`,
    `local RIGHT_TO_LEFT = ${isRightToLeft}`,
    `local HAS_SHARED_NOTES = ${sharesNotes}`,
    `local LINK_SCHEMES = { ${linkSchemes.map((scheme) => `[${quote(scheme)}] = true`).join(', ')} }`,
    `local WANTED = ${quote(wanted)}`,
    `local PICTURES = ${pictures ? tableOf(pictures) : 'nil'}`,
    `local DIAGRAMS = ${tableOf(diagrams)}`,
    ...[pictureFilter, html, texts, tables, document],
  ].join('\n')
