import type { DrawnPicture, ExportRequest } from '../../common/records'
import active from './filters/active.lua?raw'
import document from './filters/document.lua?raw'
import pictures from './filters/pictures.lua?raw'
import tables from './filters/tables.lua?raw'
import texts from './filters/texts.lua?raw'

/** In pandoc's language, whatever it holds. */
export const quote = (data: string | Buffer): string =>
  `"${[...Buffer.from(data)].map((byte) => `\\x${byte.toString(16).padStart(2, '0')}`).join('')}"`

/** Pandoc takes long for long addresses, but not for what they stand for. */
const tableOf = (pictures: ReadonlyArray<readonly [key: string, picture: DrawnPicture]>): string => {
  const entries = pictures.map(([key, { address, width, depth = 0 }]) => {
    const [, png] = /^data:image\/png;base64,(.*)/.exec(address) ?? []
    const picture = png ? `data = ${quote(Buffer.from(png, 'base64'))}` : `src = ${quote(address)}`
    return `  [${quote(key)}] = { ${picture}, width = ${width ? quote(`${width}px`) : 'nil'}, depth = ${depth} },\n`
  })
  return `{\n${entries.join('')}}`
}

/** For a format that only names its pictures: where those are put that are no files, and what it calls that folder. */
export interface PictureFolder {
  path: string
  name: string
  /** The file goes to another folder than the document's, and needs copies of its pictures. */
  isElsewhere: boolean
}

/**
 * Pandoc gives each reference a note of its own. Where several lead to the same one, a number between two signs at its
 * start tells so.
 */
export function markSharedNotes(markdown: string): string {
  const counts = new Map<string, number>()
  for (const [, label = ''] of markdown.matchAll(/\[\^([^\]\s]+)\](?!:)/g))
    counts.set(label, (counts.get(label) ?? 0) + 1)
  const shared = [...counts].flatMap(([label, count]) => (count > 1 ? label : []))
  if (shared.length === 0) return markdown
  return markdown.replace(/^ {0,3}\[\^([^\]\s]+)\]:[ \t]+(?=[\p{L}\p{N}])/gmu, (start, label) => {
    const number = shared.indexOf(label)
    return number < 0 ? start : `${start}\uFDD0${number}\uFDD1 `
  })
}

export interface FilterOptions extends Pick<ExportRequest, 'diagrams' | 'title'> {
  folder?: PictureFolder
  sharesNotes?: boolean
  /** Where pictures are put that the format does not show. */
  toRedraw: string
  /** By their files in that folder. Without them, a document that has such pictures comes out empty. */
  redrawn?: ReadonlyMap<string, DrawnPicture>
}

/**
 * What pandoc's reader leaves out: numbers stay numbers in nested lists, what the editor writes as HTML within a line
 * keeps its look in formats that know no HTML, and so do tables in HTML; code and formulas in cells show no backslash
 * that only keeps a bar from ending the cell, columns are as wide as their words need, pictures have the size that they
 * have in the window and fit on the sheet, and diagrams come as the pictures that were drawn of them.
 */
export function pandocFilter({
  diagrams = [],
  title,
  folder,
  toRedraw,
  redrawn,
  sharesNotes = false,
}: FilterOptions): string {
  const place = folder
    ? `{ path = ${quote(folder.path)}, name = ${quote(folder.name)}, isElsewhere = ${folder.isElsewhere} }`
    : 'nil'
  const drawn = diagrams.map((diagram) => [`${diagram.type}\n${diagram.source.trim()}`, diagram] as const)
  return [
    `local DIAGRAMS = ${tableOf(drawn)}`,
    `local TO_REDRAW = ${quote(toRedraw)}`,
    `local REDRAWN = ${redrawn ? tableOf([...redrawn]) : 'nil'}`,
    `local FOLDER = ${place}`,
    `local TITLE = ${quote(title)}`,
    `local HAS_SHARED_NOTES = ${sharesNotes}`,
    ...[pictures, active, texts, tables, document],
  ].join('\n')
}
