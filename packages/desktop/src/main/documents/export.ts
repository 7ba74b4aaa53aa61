/** The exports of a page: where they go, and who writes them. */
import { existsSync } from 'node:fs'
import { mkdtemp, readFile, rm } from 'node:fs/promises'
import { tmpdir } from 'node:os'
import { basename, dirname, join } from 'node:path'
import type { PdfOptions, Win } from 'runtime'
import pandocFormats from '../../common/data/pandoc.json'
import type { ExportRequest, PdfPageOptions } from '../../common/records'
import { isFile, writeFile } from '../filesystem'
import { toFileName } from '../filesystem/title'
import { t } from '../i18n'
import { onMessage, push } from '../ipc'
import { log } from '../logger'
import { runtime } from '../runtime'
import { noticePandocNotFound, pandoc, pandocMarkdownToFile } from './pandoc'
import { askReviewExportChoice, contentForChoice } from './reviewExport'
import { confirmReplacement } from './targetPath'

type Format = (typeof pandocFormats.exportTypes)[number]

export function registerExportHandlers(): void {
  onMessage('ov::response-export', handleResponseForExport)
  onMessage('ov::response-print', handleResponseForPrint)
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
  const format = pandocFormats.exportTypes.find(({ type }) => type === request.type)
  if (!format) return
  try {
    await exportDocument(win, request, format)
  } finally {
    // Also after a cancelled dialog or a failure, since the page put up its print version before
    // it sent the request.
    if (format.type === 'pdf') removePrintServiceFromWindow(win)
  }
}

/**
 * Asks before it works: whether pandoc and the reference document are there, which version of a
 * reviewed text is wanted, and where the file goes. Each early return leaves no file behind. What
 * fails after the target is known becomes a notification; earlier errors go on to the caller.
 */
async function exportDocument(win: Win, request: ExportRequest, format: Format): Promise<void> {
  const { type, referenceDocx, review } = request
  let { content } = request
  if (format.pandocWriter) {
    if (!pandoc.exists()) {
      noticePandocNotFound(win, 'export')
      return
    }
    if (type === 'docx' && referenceDocx && !isFile(referenceDocx)) {
      const message = t('dialog.referenceDocxMissing', { path: referenceDocx })
      push(win, 'ov::show-notification', { title: t('dialog.exportWarning'), type: 'error', message, time: 10_000 })
      return
    }
    if (review && review.marks > 0) {
      const choice = await askReviewExportChoice(win, type, review)
      if (choice === 'cancel') return
      content = contentForChoice(review, choice)
    }
  }
  const filePath = await askForTarget(win, request, format)
  if (!filePath) return
  try {
    // The content is passed anew because the choice about the review may have replaced it, while
    // `request` still holds what the page sent.
    await writeFile(filePath, await produce(win, { ...request, content }, format))
    push(win, 'ov::export-success', { type, filePath })
  } catch (error) {
    log.error('Error while exporting:', error)
    const reason = error instanceof Error ? error.message : ''
    const message = reason || `Error happened when export ${filePath}`
    push(win, 'ov::show-notification', { title: 'Export failure', type: 'error', message })
  }
}

async function askForTarget(win: Win, { pathname, title }: ExportRequest, format: Format): Promise<string> {
  const folder = pathname ? dirname(pathname) : runtime.folder('documents')
  // Only `.md` is taken off: `notes.md` is proposed as `notes.html` for a format with that
  // extension, but `notes.markdown` as `notes.markdown.html`.
  const name = pathname ? basename(pathname, '.md') : toFileName(title) || 'Untitled'
  const chosen = await runtime.dialog.save(win, {
    defaultPath: join(folder, name + format.extension),
    filters: [format.filter],
  })
  // Pandoc's formats are written under the very name that was chosen.
  if (!chosen || format.pandocWriter || chosen.toLowerCase().endsWith(format.extension)) return chosen
  // Added, not exchanged, so `report.v2` becomes `report.v2.pdf`. A name typed as `REPORT.PDF` has
  // passed the test above and stays as it is.
  const path = chosen + format.extension
  // The dialog has asked about the name that was typed.
  return existsSync(path) && !(await confirmReplacement(win, path)) ? '' : path
}

/** The whole new file, before anything happens to the one in its place. */
async function produce(win: Win, request: ExportRequest, format: Format): Promise<string | Uint8Array> {
  const { type, content, pageOptions } = request
  // This must come before the check of the content: a PDF is printed from the window itself and
  // needs none.
  if (type === 'pdf') return win.printToPDF(getPdfPageOptions(pageOptions))
  if (!content) throw new Error(format.pandocWriter ? 'No markdown content found.' : 'No HTML content found.')
  return format.pandocWriter ? convert(request, format.pandocWriter, format.extension) : content
}

/**
 * Pandoc writes into a fresh folder, from which only the finished bytes are taken, so an
 * unfinished conversion never reaches the target. The folder goes away after a failure, too.
 */
async function convert(request: ExportRequest, writer: string, extension: string): Promise<Uint8Array> {
  const { content, pathname, referenceDocx, type } = request
  const folder = await mkdtemp(join(tmpdir(), 'folivane-export-'))
  try {
    const output = join(folder, `export${extension}`)
    await pandocMarkdownToFile(content, writer, output, {
      resourcePath: pathname ? dirname(pathname) : undefined,
      extraArgs: type === 'docx' && referenceDocx ? [`--reference-doc=${referenceDocx}`] : [],
    })
    // The `await` matters: without it, `finally` would remove the folder while the file is still
    // being read.
    return await readFile(output)
  } finally {
    await rm(folder, { recursive: true, force: true })
  }
}

const MILLIMETRES_PER_INCH = 25.4
/** Inches, upright. */
const PAPERS: Readonly<Record<string, readonly [width: number, height: number]>> = {
  A3: [297 / MILLIMETRES_PER_INCH, 420 / MILLIMETRES_PER_INCH],
  A4: [210 / MILLIMETRES_PER_INCH, 297 / MILLIMETRES_PER_INCH],
  A5: [148 / MILLIMETRES_PER_INCH, 210 / MILLIMETRES_PER_INCH],
  Legal: [8.5, 14],
  Letter: [8.5, 11],
  Tabloid: [11, 17],
}
/**
 * For names that the table does not know, and for a custom size that lacks one of its measures.
 */
const LETTER = [8.5, 11] as const

/** The margins are those of the page's own style. */
export function getPdfPageOptions(options: PdfPageOptions = {}): PdfOptions {
  const { pageSize = 'Letter', pageSizeWidth, pageSizeHeight, isLandscape = false } = options
  // Custom sizes come in millimetres: 210 by 297 gives about 8.27 by 11.69 inches. A width or
  // height of 0 counts as missing, and the paper is Letter then.
  const isCustom = pageSize === 'custom' && pageSizeWidth && pageSizeHeight
  const [paperWidth, paperHeight] = isCustom
    ? [pageSizeWidth / MILLIMETRES_PER_INCH, pageSizeHeight / MILLIMETRES_PER_INCH]
    : (PAPERS[pageSize] ?? LETTER)
  const margins = { marginTop: 0, marginBottom: 0, marginLeft: 0, marginRight: 0 }
  // Width and height stay those of the upright sheet in landscape as well; only the flag tells
  // that it is turned.
  return { paperWidth, paperHeight, ...margins, landscape: isLandscape, printBackground: true, outline: true }
}
