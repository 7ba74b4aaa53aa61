/**
 * What pandoc's readers overlook in the files of word processors and in books is put where they see it. The files are
 * strangers': they may say anything, and every search here ends after one way through the text.
 */
import { readFile, stat } from 'node:fs/promises'
import { extname } from 'node:path'
import { unescape as unescapeHtml } from 'es-toolkit'
import { strFromU8, strToU8, unzipSync, type Zippable, zipSync } from 'fflate'

/** Bytes of all parts together. What is larger is read as it is. */
const MOST = 100_000_000
/** The same of what is searched: a file of a few kilobytes can hold any number of tables, and all windows wait here. */
const MOST_TEXT = 20_000_000

/** Pages have other names for an apostrophe. */
const unescapeXml = (text: string): string => unescapeHtml(text.replaceAll('&apos;', "'"))

/** As the filter reads it. */
const toHex = (text: string): string => Buffer.from(text).toString('hex')

/** Around what is told of a table, in its first words. The filter takes it out again. */
const MARKS = ['\uFDD0', '\uFDD1'] as const

interface Table {
  /** Of each cell: "c", "r" or "-". */
  rows: string[][]
  hasHeader: boolean
  /** Where its first words begin. */
  start?: number
}

const attribute = (tag: string, name: string): string => new RegExp(`\\s${name}="([^"]*)"`).exec(tag)?.[1] ?? ''

/** What the cells below the first row agree about. */
function alignmentsOf(rows: readonly string[][]): string {
  const body = rows.length > 1 ? rows.slice(1) : rows
  const columns = body[0] ?? []
  return columns.map((side, at) => (body.every((row) => row[at] === side) ? side : '-')).join('')
}

function describe({ rows, hasHeader }: Table): string {
  const sides = alignmentsOf(rows)
  return hasHeader || /[cr]/.test(sides) ? `${MARKS[0]}${hasHeader ? 'h' : ''}${sides}${MARKS[1]}` : ''
}

/** The tags of a format, told apart by what they mean for its tables. `take` is given one after the other. */
function markTables(
  xml: string,
  tags: RegExp,
  table: string,
  wrap: (mark: string) => string,
  take: (table: Table, name: string, tag: string, end: number) => void,
): string {
  const open: Table[] = []
  const marks: Array<[place: number, mark: string]> = []
  for (const { 0: tag, 1: name = '', index } of xml.matchAll(tags)) {
    const current = open.at(-1)
    if (name === table) open.push({ rows: [], hasHeader: false })
    else if (name === `/${table}`) {
      const mark = current && describe(current)
      if (mark && current.start !== undefined) marks.push([current.start, wrap(mark)])
      open.pop()
    } else if (current && !(tag.endsWith('/>') && /:(?:p|h|pPr)$/.test(name))) {
      take(current, name, tag, index + tag.length)
    }
  }
  let at = 0
  const parts: string[] = []
  for (const [place, mark] of marks.sort(([one], [other]) => one - other)) {
    parts.push(xml.slice(at, place), mark)
    at = place
  }
  return parts.join('') + xml.slice(at)
}

const SIDES: Readonly<Record<string, string>> = { center: 'c', right: 'r', end: 'r' }
const setSide = ({ rows }: Table, side = '-') => rows.at(-1)?.splice(-1, 1, side)

const mark = (text: string): string => `<w:r><w:t>${MARKS.join(text)}</w:t></w:r>`
const markTag = (name: string): string => mark(`&lt;${name}&gt;`)

/** Paragraphs that go on with an item are numbered by signs that nobody sees: blanks, also as fonts of signs have them. */
function markFurtherParagraphs(xml: string, numbering: string): string {
  const blankStyles = numbering.split('<w:abstractNum ').flatMap((style) => {
    const isBlank = /^[^<>]*>(?:(?!<\/w:lvl>)[\s\S]){0,2000}?<w:lvlText w:val="[\s\uF020]+"/.test(style)
    return isBlank ? attribute(` ${style}`, 'w:abstractNumId') : []
  })
  const styles = new Set(blankStyles)
  const lists = numbering.matchAll(/<w:num w:numId="(\d+)"[^<>]*>\s*<w:abstractNumId w:val="(\d+)"/g)
  const blank = new Set([...lists].flatMap(([, list, style = '']) => (styles.has(style) ? list : [])))
  if (blank.size === 0) return xml
  return xml.replace(/<w:pPr>((?:(?!<\/?w:pPr>)[\s\S]){0,2000})<\/w:pPr>/g, (properties, content) => {
    const [, list = ''] = /<w:numId w:val="(\d+)"/.exec(content) ?? []
    return blank.has(list) ? properties + mark('more') : properties
  })
}

const LOOKS = {
  mark: /<w:highlight w:val="(?!none")|<w:rStyle w:val="Marked"/,
  kbd: /<w:rStyle w:val="HTMLKeyboard"/,
}

/** Pandoc does not see which words are marked, or keys. Several runs in a row are one. */
function markLooks(xml: string): string {
  const marked = xml.replace(
    /<w:r(?:\s[^<>]*)?>\s*<w:rPr>((?:(?!<\/?w:rPr>)[\s\S]){0,2000})<\/w:rPr>(?:(?!<\/?w:r[\s>])[\s\S])*<\/w:r>/g,
    (run, look) =>
      Object.entries(LOOKS).reduce(
        (inside, [tag, sign]) => (sign.test(look) ? markTag(tag) + inside + markTag(`/${tag}`) : inside),
        run.replace(/<w:highlight [^<>]*>/, ''),
      ),
  )
  return Object.keys(LOOKS).reduce((text, tag) => text.replaceAll(markTag(`/${tag}`) + markTag(tag), ''), marked)
}

/**
 * Pandoc does not see the titles of links and the lines between two scenes, nor what is exported here for want of a
 * better place: the languages of code, and further references to a note.
 */
const markWords = (xml: string): string =>
  markLooks(xml)
    .replace(/<w:hyperlink\s[^<>]*>/g, (tag) => {
      const title = unescapeXml(attribute(tag, 'w:tooltip'))
      return title ? tag + mark(`title:${toHex(title)}`) : tag
    })
    .replace(/<w:bookmarkStart\s[^<>]*>/g, (tag) => {
      const [, language] = /^_code_\d+_([\da-f]*)$/.exec(attribute(tag, 'w:name')) ?? []
      return language === undefined ? tag : tag + mark(`code:${language}`)
    })
    .replace(
      /(NOTEREF _note_\d+ [\s\S]{0,600}?<w:t)(?:\s[^<>]*)?>(\d+)<\/w:t>/g,
      (_, start, number) => `${start}>${MARKS.join(`[^${number}]`)}</w:t>`,
    )
    .replace(/<w:pict(?:\s[^<>]*)?>\s*<v:rect\s[^<>]*\so:hr="t"/g, (picture) => `</w:r>${markTag('hr')}<w:r>${picture}`)

/** Names of styles that pandoc does not know, by those that it does. */
const STYLES: ReadonlyArray<readonly [known: string, others: RegExp]> = [
  ['Source Code', /(?<=<w:name w:val=")(?:HTML Preformatted|Preformatted Text)(?=")/gi],
  ['Quote', /(?<=<w:name w:val=")Quotations(?=")/g],
]
const renameStyles = (xml: string): string =>
  STYLES.reduce((text, [known, others]) => (text.includes(`"${known}"`) ? text : text.replace(others, known)), xml)

function readWord(xml: string, numbering: string): string {
  if (xml.includes('<w:styles')) return renameStyles(xml)
  const tags = /<(\/?w:(?:tbl|tr|tc|p|pPr|jc))(?=[\s/>])[^<>]*>/g
  let isFirst = false
  return markTables(
    markFurtherParagraphs(markWords(xml), numbering),
    tags,
    'w:tbl',
    (mark) => `<w:r><w:t>${mark}</w:t></w:r>`,
    (table, name, tag, end) => {
      if (name === 'w:tr') table.rows.push([])
      if (name === 'w:tc') table.rows.at(-1)?.push('-')
      if (name === 'w:jc') setSide(table, SIDES[attribute(tag, 'w:val')])
      if (name === 'w:p') isFirst = table.start === undefined
      // The words of a paragraph stand behind its properties.
      if (isFirst && (name === 'w:p' || name === '/w:pPr')) table.start = end
      if (name === '/w:p') isFirst = false
    },
  )
}

/** Styles by what pandoc does not see in them, or takes for something else. Some come out of Word documents. */
function readLooks(xml: string) {
  const looks = {
    code: new Set(['Preformatted_20_Text', 'Source_20_Code']),
    quote: new Set(['Quotations', 'Block_20_Text']),
    tags: new Map<string, string>(),
  }
  looks.tags.set('Marked', 'mark')
  let style = ''
  for (const [tag] of xml.matchAll(/<style:(?:style|text-properties)\s[^<>]*>/g)) {
    if (tag.startsWith('<style:style')) {
      style = attribute(tag, 'style:name')
      const parent = attribute(tag, 'style:parent-style-name')
      for (const names of [looks.code, looks.quote]) if (names.has(parent)) names.add(style)
    } else if (/^(?!none|$)/.test(attribute(tag, 'style:text-underline-style'))) looks.tags.set(style, 'u')
    else if (/^#/.test(attribute(tag, 'fo:background-color'))) looks.tags.set(style, 'mark')
  }
  return looks
}

/** Blanks are elements there. */
const textOf = (content: string): string =>
  unescapeXml(
    content
      .replace(/<text:s(?:\s[^<>]*)?>/g, (tag) => ' '.repeat(Math.min(Number(attribute(tag, 'text:c')) || 1, 200)))
      .replace(/<text:tab(?=[\s/>])[^<>]*>/g, '\t')
      .replace(/<text:line-break(?=[\s/>])[^<>]*>/g, '\n')
      .replace(/<[^<>]*>/g, ''),
  )

const PARAGRAPH = /<text:p(?=[\s/>])([^<>]*?)(?:\/>|>((?:(?!<\/?text:p[\s>])[\s\S])*)<\/text:p>)\s*/g

/** Lines of code are paragraphs, whose blanks would go. Each piece becomes one, with its text in a mark. */
function markParagraphs(xml: string): string {
  const { code, quote, tags } = readLooks(xml)
  let lines: string[] = []
  let language = ''
  let end = -1
  const piece = () => `<text:p>${MARKS.join(`block:${toHex([language, ...lines].join('\n'))}`)}</text:p>`
  const parts: string[] = []
  let at = 0
  const endPiece = () => {
    if (lines.length > 0) parts.push(piece())
    lines = []
    language = ''
  }
  for (const { 0: whole, 1: attributes = '', 2: content = '', index } of xml.matchAll(PARAGRAPH)) {
    const style = attribute(` ${attributes}`, 'text:style-name')
    const [, name] = (code.has(style) && /\stext:name="_code_\d+_([\da-f]*)"/.exec(content)) || []
    if (index !== end || !code.has(style) || name !== undefined) endPiece()
    parts.push(xml.slice(at, index))
    at = end = index + whole.length
    if (name) language = Buffer.from(name, 'hex').toString()
    if (code.has(style)) lines.push(textOf(content))
    else parts.push(quote.has(style) && content ? whole.replace('>', `>${MARKS.join('quote')}`) : whole)
  }
  endPiece()
  return (parts.join('') + xml.slice(at)).replace(
    /<text:span\s([^<>]*)>((?:(?!<\/?text:span)[\s\S])*)<\/text:span>/g,
    (span, attributes, content) => {
      const tag = tags.get(attribute(` ${attributes}`, 'text:style-name'))
      return tag ? MARKS.join(`&lt;${tag}&gt;`) + content + MARKS.join(`&lt;/${tag}&gt;`) : span
    },
  )
}

/** Of what is in a cell, pandoc reads the paragraphs. */
function flattenCellLists(xml: string): string {
  const numbered = new Set(
    Array.from(xml.matchAll(/<text:list-style\s([^<>]*)>\s*<text:list-level-style-number/g), ([, tag]) =>
      attribute(` ${tag}`, 'style:name'),
    ),
  )
  let cells = 0
  const lists: Array<{ count: number; isNumbered: boolean }> = []
  let sign = ''
  return xml.replace(
    /<(\/?)(table:table-cell|text:list|text:list-item|text:p)(?=[\s/>])[^<>]*>/g,
    (tag, close, name) => {
      if (tag.endsWith('/>')) return tag
      if (name === 'table:table-cell') cells += close ? -1 : 1
      if (cells <= 0 || name === 'table:table-cell') return tag
      if (name === 'text:p') {
        const written = close ? tag : tag + sign
        if (!close) sign = ''
        return written
      }
      const style = attribute(tag, 'text:style-name')
      if (name === 'text:list') {
        if (close) lists.pop()
        else lists.push({ count: 0, isNumbered: style ? numbered.has(style) : (lists.at(-1)?.isNumbered ?? false) })
      } else if (!close) {
        const list = lists.at(-1)
        if (list) sign = list.isNumbered ? `${++list.count}. ` : '- '
      }
      return ''
    },
  )
}

const PICTURE = /<draw:frame\s(?:(?!<\/?draw:frame[\s>])[\s\S]){0,5000}<\/draw:frame>/g

/** Pandoc does not see the words for those who cannot see the picture. */
const markPictures = (xml: string): string =>
  xml.replace(PICTURE, (frame) => {
    const read = (name: string) => textOf(new RegExp(`<svg:${name}>([^<]*)</svg:${name}>`).exec(frame)?.[1] ?? '')
    const [words, title] = [read('desc'), read('title')]
    if (!frame.includes('<draw:image') || !(words || title)) return frame
    return (
      MARKS.join(`picture:${toHex(words ? `${words}\n${title}` : `${title}\n`)}`) +
      frame.replace(/<svg:title>[^<]*<\/svg:title>/, '')
    )
  })

const CODE_STYLE = '<style:style style:name="Source_Text" style:family="text"/>'

/** Pandoc knows code within a line by the name of its style, and only by the one that it gives itself. */
const nameCode = (xml: string): string =>
  xml
    .replace(/"(?:Verbatim_20_Char|Source_(?:20|5f)_Text|Teletype)"/g, '"Source_Text"')
    .replace(/<office:automatic-styles\s*\/>/, '<office:automatic-styles></office:automatic-styles>')
    .replace('</office:automatic-styles>', `${CODE_STYLE}$&`)

function readOpenDocument(xml: string): string {
  const sides = new Map<string, string | undefined>()
  let style = ''
  for (const [tag] of xml.matchAll(/<style:(?:style|paragraph-properties)\s[^<>]*>/g)) {
    if (tag.startsWith('<style:style')) style = attribute(tag, 'style:name')
    else sides.set(style, SIDES[attribute(tag, 'fo:text-align')])
  }
  const readable = flattenCellLists(markParagraphs(markPictures(nameCode(xml))))
    // Pandoc looks for a formula in "Object 1/content.xml", whatever the address ends in.
    .replace(/<draw:object\s[^<>]*>/g, (tag) => tag.replace(/\/"/g, '"'))
  const tags = /<(\/?(?:table:table(?:-header-rows|-row|-cell)?|text:p|text:h))(?=[\s/>])[^<>]*>/g
  const marked = markTables(
    readable,
    tags,
    'table:table',
    (mark) => mark,
    (table, name, tag, end) => {
      if (name === 'table:table-header-rows') table.hasHeader = true
      if (name === 'table:table-row') table.rows.push([])
      if (name === 'table:table-cell') table.rows.at(-1)?.push('-')
      if (name !== 'text:p' && name !== 'text:h') return
      setSide(table, sides.get(attribute(tag, 'text:style-name')))
      table.start ??= end
    },
  )
  // It leaves out the rows and the paragraphs in them, and what stands in a list without a sign of its own.
  return marked
    .replace(/<\/?(?:table:table-header-rows|text:section)(?=[\s/>])[^<>]*>/g, '')
    .replace(/(<\/?text:list-)header(?=[\s/>])/g, '$1item')
}

/** Pandoc knows notes in boxes of their own. Those in a list at the end are found by the links to them, if it leaves them. */
const readPage = (page: string): string =>
  page.replace(/<a\s[^<>]*>/g, (tag) => tag.replace(/\s(?:epub:type|role)="(?:doc-)?noteref"/g, ''))
const hasNoteBoxes = (page: string): boolean => /<aside\s[^<>]*(?:foot|rear|end)note/.test(page)

const READERS: Readonly<Record<string, { part: RegExp; read: (text: string, numbering: string) => string }>> = {
  '.docx': { part: /^word\/(?:document\d*|styles)\.xml$/, read: readWord },
  '.odt': { part: /^content\.xml$/, read: readOpenDocument },
  '.epub': { part: /\.x?html?$/i, read: readPage },
}

const NUMBERING = 'word/numbering.xml'

/** Null where pandoc needs no help. */
export async function readableArchive(path: string): Promise<Uint8Array | null> {
  const reader = READERS[extname(path).toLowerCase()]
  if (!reader || (await stat(path)).size > MOST) return null
  const data = await readFile(path)
  let size = 0
  let textSize = 0
  unzipSync(data, {
    filter: ({ name, originalSize }) => {
      size += originalSize
      if (reader.part.test(name) || name === NUMBERING) textSize += originalSize
      return false
    },
  })
  if (size > MOST || textSize > MOST_TEXT) return null
  const files = unzipSync(data)
  const texts = Object.entries(files).flatMap(([name, part]) =>
    reader.part.test(name) ? [[name, strFromU8(part)] as const] : [],
  )
  if (reader.read === readPage && texts.some(([, text]) => hasNoteBoxes(text))) return null
  const numbering = strFromU8(files[NUMBERING] ?? new Uint8Array())
  const changed = new Map(texts.map(([name, text]) => [name, reader.read(text, numbering)]))
  if (texts.every(([name, text]) => changed.get(name) === text)) return null
  const archive: Zippable = {}
  for (const [name, part] of Object.entries(files)) {
    const text = changed.get(name)
    archive[name] = [text === undefined ? part : strToU8(text), { level: 0 }]
  }
  return zipSync(archive)
}
