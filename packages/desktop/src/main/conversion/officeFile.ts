/** What pandoc leaves undone in the files of word processors. */
import { escape as escapeXml, mapValues } from 'es-toolkit'
import { strFromU8, strToU8, unzipSync, type Zippable, zipSync } from 'fflate'
import type { ExportType } from '../../common/records'
import { finishOpenFormula, finishWordFormulas } from './officeFormulas'

/** Looks that the filter asks for by name, of which pandoc writes the name only. In a template they may have their own. */
const MARKED = 'Marked'
/** Word's own name. */
const KEY = 'HTMLKeyboard'
const SMALL = /^Table(\d+)pt$/

type Texts = Readonly<Record<string, string>>

const PAGE_BREAK = '<w:p><w:r><w:br w:type="page"/></w:r></w:p>'

function finishWord(texts: Texts, isRightToLeft: boolean): Texts {
  const { [STYLES]: styles = '', [DOCUMENT]: body = '', [NOTES]: notes = '', [FILES]: files = '' } = texts
  const bareStyle =
    /(<w:style [^>]*w:styleId="([^"]+)">\s*<w:name [^>]*>\s*<w:basedOn [^>]*>\s*(?:<w:qFormat \/>\s*)?)(?=<\/w:style>)/g
  const pictures = [...files.matchAll(/<Relationship [^>]*\/relationships\/image"[^>]*>/g)]
    .map(([file]) => file)
    .filter((file) => !notes.includes(/ Id="[^"]*"/.exec(file)?.[0] ?? ''))
  return {
    [STYLES]: styles.replace(bareStyle, (start: string, _start, id: string) => start + wordLook(id)),
    // A break of its own would leave an empty line at the top of the page.
    [DOCUMENT]: finishWordFormulas(listContents(body))
      .replace(CODE_FROM_RIGHT, '$1')
      .replace(CODE_MARK, '$2$1')
      .replace(TITLE_MARK, (_, link: string, title: string) => {
        const text = escapeXml(Buffer.from(title, 'hex').toString())
        return `${link} w:tooltip="${text}">`
      })
      .replace(TRACKED, trackInLinks)
      .replace(
        new RegExp(`${PAGE_BREAK}((?:<w:bookmarkStart [^>]*>)*<w:p><w:pPr><w:pStyle [^>]*>)`, 'g'),
        '$1<w:pageBreakBefore />',
      )
      .replace(/<w:tbl>(?:(?!<\/w:tbl>)[\s\S])*/g, (table) => {
        const directed = isRightToLeft ? table.replace(/<w:tblStyle [^<>]*>/, '$&<w:bidiVisual />') : table
        const text = directed.replace(WITHIN_ITEM, '')
        return /<w:pStyle w:val="Table\d+pt"/.test(text)
          ? text.replace('<w:tblLook', `<w:tblCellMar>${WORD_MARGINS}</w:tblCellMar><w:tblLook`)
          : text
      }),
    // Pictures in notes would be blank. Without links, the list is one empty tag.
    [NOTES]: notes.replace(/(?:\s*\/(>)|<\/Relationships>)\s*$/, (_, open = '') =>
      [open, ...pictures, '</Relationships>'].join(''),
    ),
  }
}

/** Pandoc's number for what goes on with an item. In a cell it would only take room. */
const WITHIN_ITEM = /<w:numPr>\s*<w:ilvl [^>]*>\s*<w:numId w:val="1000" \/>\s*<\/w:numPr>/g

/** Word takes such a mark into the paragraph that follows it. */
const CODE_MARK = /(<w:bookmarkStart [^>]*w:name="_code_[^>]*>\s*<w:bookmarkEnd [^>]*>)\s*(<w:p><w:pPr>.*?<\/w:pPr>)/gs

/** Code runs from left to right in every text. */
const CODE_FROM_RIGHT =
  /(<w:pStyle w:val="SourceCode" \/>|<w:rStyle w:val="(?:VerbatimChar|\w+Tok)" \/>)<w:(?:bidi|rtl) \/>/g

const TITLE_MARK = /(<w:hyperlink [^>]*)>\s*<w:bookmarkStart [^>]*w:name="_title_([\da-f]*)"[^>]*>/g

const HEADING =
  /<w:bookmarkStart [^>]*w:name="([^"]*)" \/>\s*<w:p><w:pPr><w:pStyle w:val="Heading([1-6])" \/>.*?<\/w:pPr>(.*?)<\/w:p>/gs
const CONTENTS_START =
  /(<w:fldChar w:fldCharType="begin"[^>]*>)(<w:instrText[^>]*>TOC [^<]*<\/w:instrText>)(?=<w:fldChar)/
/** Some readers see one part of a field in each run: for them this one would not end, and take the text along. */
const RUNS = '$1</w:r><w:r>$2</w:r><w:r>'
const CONTENTS_END = '<w:fldChar w:fldCharType="end" /></w:r></w:p></w:sdtContent>'

/** Word makes the table of contents itself, and asks first. Other programs show what the file has. */
function listContents(body: string): string {
  if (!body.includes(CONTENTS_END)) return body
  const direction = body.includes('<w:bidi />') ? '<w:bidi />' : ''
  const entries = [...body.matchAll(HEADING)].map(([, name, level, heading = '']) => {
    const words = [...heading.matchAll(/<w:t(?: [^>]*)?>[^<]*<\/w:t>/g)].join('')
    const place = `<w:spacing w:before="0" w:after="60" /><w:ind w:left="${(Number(level) - 1) * 240}" />`
    return `<w:p><w:pPr>${direction}${place}</w:pPr><w:hyperlink w:anchor="${name}"><w:r>${words}</w:r></w:hyperlink></w:p>`
  })
  return body
    .replace(CONTENTS_END, (end) => `</w:r></w:p>${entries.join('')}<w:p><w:r>${end}`)
    .replace(CONTENTS_START, RUNS)
}

const TRACKED = /(<w:(ins|del) [^>]*(?<!\/)>).*?<\/w:\2>/gs

/** A tracked change can hold no link, and readers leave it out: the link holds the change of its words. */
function trackInLinks(change: string, open: string, kind: string): string {
  const close = `</w:${kind}>`
  return change.replace(/<\/?w:hyperlink\b[^>]*>/g, (tag) => close + tag + open).replaceAll(open + close, '')
}

const STYLES = 'word/styles.xml'
const DOCUMENT = 'word/document.xml'
const FILES = 'word/_rels/document.xml.rels'
const NOTES = 'word/_rels/footnotes.xml.rels'
const WORD_MARGINS = '<w:left w:w="40" w:type="dxa" /><w:right w:w="40" w:type="dxa" />'

function wordLook(style: string): string {
  // Word has its highlighter for text only, not for styles.
  if (style === MARKED) return '<w:rPr><w:shd w:val="clear" w:color="auto" w:fill="FFFF00" /></w:rPr>'
  if (style === KEY) {
    const font = '<w:rFonts w:ascii="Courier New" w:hAnsi="Courier New" w:cs="Courier New" />'
    const frame = '<w:bdr w:val="single" w:sz="4" w:space="0" w:color="A0A0A0" />'
    return `<w:rPr>${font}<w:sz w:val="20" /><w:szCs w:val="20" />${frame}</w:rPr>`
  }
  const points = Number(SMALL.exec(style)?.[1])
  if (!points) return ''
  const size = `w:val="${points * 2}"`
  return `<w:pPr><w:spacing w:before="20" w:after="20" /></w:pPr><w:rPr><w:sz ${size} /><w:szCs ${size} /></w:rPr>`
}

const PICTURE_MARK =
  /<text:bookmark text:name="_picture_([\da-f]*)"\s*\/>\s*(<draw:frame\s[^<>]*>\s*<draw:image\s[^<>]*\/>)/g
const FROM_RIGHT = 'style:writing-mode="rl-tb"'
const STANDARD = /(<style:style style:name="Standard"[^<>]*?)\s*\/>/
const CODE_STYLE =
  /(<style:style style:name="Preformatted_20_Text"(?:(?!<\/style:style>)[\s\S])*?)<style:paragraph-properties\s/

function finishOpenDocument(
  { 'content.xml': content = '', 'styles.xml': styles = '', ...formulas }: Texts,
  isRightToLeft: boolean,
): Texts {
  const used = new Set(
    [...content.matchAll(/ (?:text:|style:parent-)style-name="(\w+)"/g)].map(([, name = '']) => name),
  )
  const looks = [...used].map(openDocumentLook).join('')
  const directed = isRightToLeft
    ? styles
        .replace(/style:writing-mode="(?:lr-tb|page)"/g, FROM_RIGHT)
        .replace(/fo:text-align="start"/g, 'fo:text-align="right"')
        // Not every program reads it where it holds for all.
        .replace(STANDARD, `$1><style:paragraph-properties ${FROM_RIGHT} fo:text-align="right"/></style:style>`)
        .replace(CODE_STYLE, '$1<style:paragraph-properties style:writing-mode="lr-tb" fo:text-align="left" ')
    : styles
  return {
    ...mapValues(formulas, finishOpenFormula),
    'content.xml': content
      .replace(/(<text:bookmark text:name="_code_[^<>]*>)\s*(<text:p\s[^<>]*>)/g, '$2$1')
      .replace(PICTURE_MARK, (_, words: string, picture: string) => {
        const [text = '', title = ''] = escapeXml(Buffer.from(words, 'hex').toString()).split('\n')
        return `${picture}<svg:title>${title}</svg:title><svg:desc>${text}</svg:desc>`
      }),
    'styles.xml': directed.replace('</office:styles>', (end) => looks + end),
  }
}

function openDocumentLook(name: string): string {
  const style = (family: string, content: string) =>
    `<style:style style:name="${name}" style:family="${family}">${content}</style:style>`
  if (name === MARKED) return style('text', '<style:text-properties fo:background-color="#ffff00"/>')
  if (name === 'PageBreak') return style('paragraph', '<style:paragraph-properties fo:break-after="page"/>')
  const points = SMALL.exec(name)?.[1]
  return points ? style('paragraph', `<style:text-properties fo:font-size="${points}pt"/>`) : ''
}

/** The third colour is that of marked words. */
function finishRichText(text: string): string {
  return text
    .replaceAll('{\\*\\fldinst{HYPERLINK "#', '{\\*\\fldinst{HYPERLINK \\\\l "')
    .replace(/(\{\\colortbl;(?:\\red\d+\\green\d+\\blue\d+;){2})\}/, '$1\\red255\\green255\\blue0;}')
    .split('\\trgaph120')
    .map((row, index) => {
      if (index === 0) return row
      const isSmall = /\\fi0 \\fs\d/.test(row.slice(0, row.indexOf('\\row}')))
      return `\\trgaph${isSmall ? 40 : 120}${row}`
    })
    .join('')
}

/** Parts of an archive that are changed, or say how. */
const PARTS: Partial<Record<ExportType, { names: RegExp; finish: (texts: Texts, isRightToLeft: boolean) => Texts }>> = {
  docx: { names: /^word\/(?:styles|document|_rels\/(?:document|footnotes))\.xml(?:\.rels)?$/, finish: finishWord },
  // Its pictures lie elsewhere for the contents.
  epub: {
    names: /^EPUB\/nav\.xhtml$/,
    finish: (texts) => mapValues(texts, (text) => text.replace(/<img (?:alt="([^"]*)")?[^<>]*>/g, '$1')),
  },
  odt: { names: /^(?:content|styles|Formula-\d+\/content)\.xml$/, finish: finishOpenDocument },
}

const isArchive = (data: Uint8Array): boolean => strFromU8(data.subarray(0, 2), true) === 'PK'

export function finishOfficeFile(type: ExportType, data: Uint8Array, isRightToLeft = false): Uint8Array {
  if (type === 'rtf') return strToU8(finishRichText(strFromU8(data, true)), true)
  const parts = PARTS[type]
  if (!parts || !isArchive(data)) return data
  const read = unzipSync(data, { filter: ({ name }) => parts.names.test(name) })
  const texts = Object.fromEntries(Object.entries(read).map(([name, part]) => [name, strFromU8(part)]))
  const changed = Object.entries(parts.finish(texts, isRightToLeft)).filter(
    ([name, text]) => text !== (texts[name] ?? ''),
  )
  if (changed.length === 0) return data
  const files: Zippable = {}
  for (const [name, part] of Object.entries(unzipSync(data))) {
    const text = changed.find(([other]) => other === name)?.[1]
    // Pictures get no smaller, and readers want to find the type of the file as it is.
    const isStored = name === 'mimetype' || /\.(?:png|jpe?g|gif)$/i.test(name)
    files[name] = [text === undefined ? part : strToU8(text), { level: isStored ? 0 : 6 }]
  }
  return zipSync(files)
}
