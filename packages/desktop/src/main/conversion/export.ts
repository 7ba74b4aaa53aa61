/** The exports of a page: where they go, and who writes them. */
import { existsSync } from 'node:fs'
import { mkdir, readdir, readFile, rm } from 'node:fs/promises'
import { basename, dirname, join, parse, resolve } from 'node:path'
import { escape as escapeHtml, zip } from 'es-toolkit'
import { PrintTooLong, type Win } from 'runtime'
import { EXPORT_FORMATS, type ExportFormat } from '../../common/exportFormats'
import type { ExportRequest, PdfPageOptions } from '../../common/records'
import { letFinish } from '../app/quit'
import { confirmReplacement } from '../documents/targetPath'
import { isFile, isSamePathSync, writeFile } from '../filesystem'
import { toFileName } from '../filesystem/title'
import { t } from '../i18n'
import { handleMessage, onMessage, push } from '../ipc'
import { log } from '../logger'
import { runtime } from '../runtime'
import { explain, tellFailure } from '../tellFailure'
import { openFilesOf } from '../watcher'
import { numberContents, pageNumbersOf } from './contentsPages'
import { ExportPictures, type PlacedPicture } from './exportPictures'
import { finishOfficeFile } from './officeFile'
import { hasPandoc, noticePandocNotFound, pandocMarkdownToFile, pandocMarkdownToJson } from './pandoc'
import { markSharedNotes, pandocFilter } from './pandocFilter'
import paperScript from './paperScript.ts?script'
import { addressOf, type Picture, PictureFinder } from './pictures'
import { registerPictureHandlers } from './redrawnPictures'
import { askReviewExportChoice, contentForChoice } from './reviewExport'
import { makeWorkFolder } from './workFolder'

export function registerExportHandlers(): void {
  onMessage('ov::response-export', handleResponseForExport)
  onMessage('ov::response-print', handleResponseForPrint)
  handleMessage('ov::read-pictures', readPictures)
  registerPictureHandlers()
}

/** What a window shows may come from everywhere, and what a document takes along only from where others could see it, too. */
async function readPictures(win: Win, addresses: string[]): Promise<string[]> {
  const finder = new PictureFinder(win)
  const pictures = await Promise.all(addresses.map((address) => finder.find(address)))
  finder.tell()
  return pictures.map((found) => (typeof found === 'string' ? '' : addressOf(found)))
}

/** The page may take away what it has put up to be printed. */
const removePrintServiceFromWindow = (win: Win): void => push(win, 'ov::print-service-clearup')

async function handleResponseForPrint(win: Win): Promise<void> {
  try {
    await win.print()
  } catch (error) {
    log.error('Error while printing:', error)
  } finally {
    removePrintServiceFromWindow(win)
  }
}

async function handleResponseForExport(win: Win, request: ExportRequest): Promise<void> {
  const format = EXPORT_FORMATS.find(({ type }) => type === request.type)
  if (!format) return
  const { type, referenceDocx, review } = request
  let { content } = request
  if (format.pandocWriter) {
    if (!hasPandoc()) {
      noticePandocNotFound(win, 'export')
      return
    }
    if (type === 'docx' && referenceDocx && !isFile(referenceDocx)) {
      const message = t('dialog.referenceDocxMissing', { path: escapeHtml(referenceDocx) })
      push(win, 'ov::show-notification', { title: t('dialog.exportWarning'), type: 'error', message, time: 10_000 })
      return
    }
    if (review && review.marks > 0) {
      const choice = await askReviewExportChoice(win, format, review)
      if (choice === 'cancel') return
      content = contentForChoice(review, choice)
    }
  }
  const filePath = await askForTarget(win, request, format)
  if (!filePath) return
  const documents = [request.pathname, ...(openFilesOf(win)?.paths ?? [])]
  if (documents.some((path) => isSamePathSync(path, resolve(filePath)))) {
    const refusal = new Error(t('dialog.exportOntoDocument', { name: basename(filePath) }))
    tellFailure(win, t('dialog.exportFailure'), refusal)
    return
  }
  const work = write(win, { ...request, content }, format, filePath)
  letFinish(work)
  await work
}

async function write(win: Win, request: ExportRequest, format: ExportFormat, filePath: string): Promise<void> {
  const { type } = request
  const patience = setTimeout(() => tellWork(win, format, filePath), PATIENCE)
  try {
    await writeFile(filePath, await produce(win, request, format, filePath))
    push(win, 'ov::export-success', { type, filePath })
  } catch (error) {
    log.error('Error while exporting:', error)
    const reason = error instanceof PrintTooLong ? t('dialog.conversionTooLong') : explain(error)
    tellFailure(win, t('dialog.exportFailure'), reason || `Error happened when export ${filePath}`)
  } finally {
    clearTimeout(patience)
  }
}

/** Milliseconds after which a user wonders whether anything is happening. */
const PATIENCE = 1000

function tellWork(win: Win, { labelKey }: ExportFormat, filePath: string): void {
  const title = `${t(labelKey)} …`
  push(win, 'ov::show-notification', { title, type: 'info', message: escapeHtml(basename(filePath)), time: 5000 })
}

async function askForTarget(win: Win, { pathname, title }: ExportRequest, format: ExportFormat): Promise<string> {
  const folder = pathname ? dirname(pathname) : runtime.folder('documents')
  const name = pathname ? basename(pathname, '.md') : toFileName(title) || 'Untitled'
  const chosen = await runtime.dialog.save(win, {
    defaultPath: join(folder, name + format.extension),
    filters: [format.filter],
  })
  // Pandoc's formats are written under the very name that was chosen.
  if (!chosen || format.pandocWriter || chosen.toLowerCase().endsWith(format.extension)) return chosen
  const path = chosen + format.extension
  // The dialog has asked about the name that was typed.
  return existsSync(path) && !(await confirmReplacement(win, path)) ? '' : path
}

/** The whole new file, before anything happens to the one in its place. */
async function produce(
  win: Win,
  request: ExportRequest,
  format: ExportFormat,
  filePath: string,
): Promise<string | Uint8Array> {
  const { type, content, pageOptions } = request
  if (!content) throw new Error(format.pandocWriter ? 'No markdown content found.' : 'No HTML content found.')
  if (type === 'pdf') return print(win, withPaper(content, pageOptions))
  return format.pandocWriter ? convert(win, request, format, filePath) : content
}

async function print(win: Win, page: string): Promise<Uint8Array> {
  const finder = new PictureFinder(win)
  const find = async (address: string): Promise<Picture | null> => {
    const found = await finder.find(address)
    return typeof found === 'string' ? null : found
  }
  const options = { start: Date.now(), script: paperScript }
  const pdf = await runtime.printPage(numberContents(page), find, options)
  const numbered = numberContents(page, pageNumbersOf(pdf))
  // Contents without numbers are better than none.
  const whole = numbered === page ? pdf : await runtime.printPage(numbered, find, options).catch(() => pdf)
  finder.tell()
  return whole
}

/**
 * How documents are written here, as far as it differs from pandoc's own Markdown: there, quotes and dashes would
 * become others, "\\name" would vanish, a name with a full stop would be a list, "[Notes]" would lose its brackets, and
 * a picture would repeat its words. Code in "{=openxml}" would become a part of the Word document that may start programs.
 */
const DIALECT = [
  'markdown-smart-raw_tex-raw_attribute-latex_macros-example_lists-definition_lists-line_blocks-pandoc_title_block',
  '-implicit_figures-implicit_header_references-citations-inline_notes-fenced_divs-table_captions',
  '-simple_tables-multiline_tables-grid_tables-blank_before_header-blank_before_blockquote',
  '+lists_without_preceding_blankline+hard_line_breaks-auto_identifiers+emoji+autolink_bare_uris',
].join('')

type Syntax = Pick<ExportRequest, 'superSubScript' | 'footnote'>
function dialectOf(markdown: string, { superSubScript, footnote }: Syntax): string {
  // Pandoc knows "1)" only together with lists that begin with letters.
  const lists = /^[\s>]*\d+\)\s/m.test(markdown) ? '' : '-fancy_lists'
  return DIALECT + lists + (superSubScript ? '' : '-superscript-subscript') + (footnote ? '' : '-footnotes')
}

const FENCE = /^ {0,3}(`{3,}|~{3,})/
/** Whether each line stands outside fenced code. */
function findProse(lines: string[]): boolean[] {
  let fence = ''
  return lines.map((line) => {
    const [, mark = ''] = FENCE.exec(line) ?? []
    if (fence) {
      if (mark.startsWith(fence)) fence = ''
    } else fence = mark
    return !fence
  })
}

/** Takes the line out that asks for a table of contents, where pandoc has a good one of its own. */
function cutContentsMarker(markdown: string): { text: string; hasContents: boolean } {
  const lines = markdown.split('\n')
  const isProse = findProse(lines)
  const marker = lines.findIndex((line, index) => isProse[index] && /^ {0,3}\[toc\]\s*$/i.test(line))
  return { text: lines.filter((_, index) => index !== marker).join('\n'), hasContents: marker >= 0 }
}

/** "[Note]: three words" is text, and pandoc would take it for the address of a link. */
const NO_ADDRESS = /^ {0,3}(?=\[[^\]^][^\]]*\]:[ \t]+[^\s<]+[ \t]+[^\s"'(])/
function keepNotices(markdown: string): string {
  const lines = markdown.split('\n')
  const isProse = findProse(lines)
  return lines.map((line, index) => (isProse[index] ? line.replace(NO_ADDRESS, '$&\\') : line)).join('\n')
}

/** Nobody sees these characters, and a file in which one stands is not opened. They may be written as "&#12;". */
const withoutControls = (json: string): string =>
  json.replace(/\\\\|\\u00(?:0[0-8bcef]|1[\da-f])|\\[bf]|[\ufffe\uffff]/gi, (sign) => (sign === '\\\\' ? sign : ' '))

/** Without a direction of its own, a text has that of its first letter. */
const runsFromRight = (text: string, direction = 'ltr'): boolean =>
  direction === 'auto'
    ? /^\P{L}*[\p{Script=Hebrew}\p{Script=Arabic}\p{Script=Syriac}\p{Script=Thaana}]/u.test(text)
    : direction === 'rtl'

async function convert(win: Win, request: ExportRequest, format: ExportFormat, filePath: string): Promise<Uint8Array> {
  const { content, pathname, referenceDocx, type, linkSchemes } = request
  const { pandocWriter: writer = '', namesPictures = false, listsContents } = format
  const title = request.title || parse(filePath).name
  const work = await makeWorkFolder()
  const finder = new PictureFinder(win, {
    folder: pathname ? dirname(pathname) : undefined,
    takesPdf: type === 'latex',
  })
  try {
    const [output, filter] = [join(work, 'export'), join(work, 'filter.lua')]
    const [folder, wanted] = [join(work, 'pictures'), join(work, 'wanted')]
    await mkdir(folder)
    await mkdir(wanted)
    const name = namesPictures ? `${parse(filePath).name}-pictures` : 'pictures'
    const keepsFiles = namesPictures && pathname !== '' && dirname(pathname) === dirname(filePath)
    const pictures = new ExportPictures(win, type, { folder, name, keepsFiles }, finder)
    const diagrams = await pictures.placeDiagrams(request.diagrams ?? [])
    const { text, hasContents } = listsContents ? { text: content, hasContents: false } : cutContentsMarker(content)
    const marked = type === 'docx' && request.footnote ? markSharedNotes(text) : text
    const sharesNotes = marked !== text
    const isRightToLeft = runsFromRight(text, request.textDirection)
    const read = async (found?: ReadonlyMap<string, PlacedPicture>): Promise<string> => {
      const rules = { format: writer, title, sharesNotes, isRightToLeft, linkSchemes }
      await writeFile(filter, pandocFilter({ ...rules, wanted, pictures: found, diagrams }))
      const args = ['-f', dialectOf(text, request), '--lua-filter', filter]
      return withoutControls(await pandocMarkdownToJson(keepNotices(marked), ...args))
    }
    let document = await read()
    const names = await readdir(wanted)
    const addresses = await Promise.all(names.map((name) => readFile(join(wanted, name), 'utf8')))
    if (names.length > 0) document = await read(await pictures.place(new Map(zip(names, addresses))))
    finder.tell()
    await pandocMarkdownToFile(document, writer, output, {
      // Nothing of the user's lies there.
      resourcePath: work,
      pictureBytes: pictures.bytes,
      extraArgs: [
        ...['-f', 'json'],
        ...(hasContents ? ['--toc', '--toc-depth=6'] : []),
        ...(isRightToLeft ? ['-M', 'dir=rtl'] : []),
        ...(type === 'docx' && referenceDocx ? [`--reference-doc=${referenceDocx}`] : []),
      ],
    })
    if (namesPictures)
      for (const picture of await readdir(folder))
        await writeFile(join(dirname(filePath), name, picture), await readFile(join(folder, picture)))
    return finishOfficeFile(type, await readFile(output), isRightToLeft)
  } finally {
    await rm(work, { recursive: true, force: true })
  }
}

/** Millimetres, upright. */
const PAPERS: Readonly<Record<string, readonly [width: number, height: number]>> = {
  A3: [297, 420],
  A4: [210, 297],
  A5: [148, 210],
  Legal: [215.9, 355.6],
  Letter: [215.9, 279.4],
  Tabloid: [279.4, 431.8],
}
const LETTER = [215.9, 279.4] as const

/** Paper as a style names it. */
function getPdfPageOptions(options: PdfPageOptions = {}): string {
  const { pageSize = 'Letter', pageSizeWidth, pageSizeHeight, isLandscape = false } = options
  const isCustom = pageSize === 'custom' && pageSizeWidth && pageSizeHeight
  const [width, height] = isCustom ? [pageSizeWidth, pageSizeHeight] : (PAPERS[pageSize] ?? LETTER)
  return `@page{size:${isLandscape ? `${height}mm ${width}mm` : `${width}mm ${height}mm`};}`
}

const withPaper = (page: string, options: PdfPageOptions): string =>
  page.replace('</head>', (end) => `<style>${getPdfPageOptions(options)}</style>${end}`)
