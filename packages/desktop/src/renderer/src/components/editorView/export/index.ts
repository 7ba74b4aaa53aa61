/** What the export dialog has asked for, made of the document and handed to the main process. */

import { drawPictures, type IExportReader } from 'vorna'
import { LINK_SCHEMES } from 'vorna/config'
import { escapeHTML } from 'vorna/utils'
import { EXPORT_FORMATS } from '../../../../../common/exportFormats'
import type { ExportRequest, PandocExportType } from '../../../../../common/records'
import type { ExportOptions } from '../../../bus'
import { t } from '../../../i18n'
import { notification } from '../../../services/notification'
import { useEditorStore } from '../../../store/editor'
import { usePreferencesStore } from '../../../store/preferences'
import type { View } from '../view'
import { escapeNames } from './addresses'
import { getCssForOptions } from './exportStyles'
import { MarkdownPrint } from './markdownPrint'
import { exportStyledHTML } from './styledPage'

/**
 * A format counts only if its entry in the list has a pandocWriter. One that is listed without it,
 * and has no branch of its own in #build, ends in the error there.
 */
const isPandocType = (type: string): type is PandocExportType =>
  EXPORT_FORMATS.some((format) => format.type === type && format.pandocWriter)

/** Milliseconds after which a user wonders whether anything is happening: diagrams can take a while. */
const PATIENCE = 1000

/**
 * Each route catches what fails while it builds or hands over, and tells of it through fail, so
 * handleExport still resolves then. An unknown type is different: it throws in #build, outside
 * those handlers, and rejects handleExport.
 */
export class ExportRoad {
  readonly #printer = new MarkdownPrint()
  readonly #editor = useEditorStore()
  readonly #preferences = usePreferencesStore()

  constructor(private readonly view: View) {}

  async handleExport(options: ExportOptions): Promise<void> {
    this.view.shown.catchUp()
    if (this.#preferences.footnote) tellSharedNames(this.view.vorna.getSharedNoteNames())
    // Work that is done within the second never shows this notice.
    const patience = setTimeout(() => tellWork(options.type, this.#editor.currentFile?.filename), PATIENCE)
    try {
      await this.#build(options)
    } finally {
      // Both are needed: the timer may still be waiting, or its notice may already be shown, and
      // that one has no time limit. The topic has to be the same word as in tellWork.
      clearTimeout(patience)
      notification.withdraw('export')
    }
  }

  async #build(options: ExportOptions): Promise<void> {
    const { type } = options
    if (type === 'styledHtml') await this.#exportPage(options)
    else if (type === 'pdf') await this.#exportPdf(options)
    else if (type === 'print') await this.#print(options)
    else if (isPandocType(type)) await this.#exportMarkdown(type)
    else throw new Error(`Invalid type to export: "${type}".`)
  }

  /**
   * The printed page stays in the window after #print has succeeded, until this or the next print
   * removes it. With nothing there it does nothing.
   */
  handlePrintServiceClearup(): void {
    this.#printer.clearup()
  }

  async #exportPage(options: ExportOptions): Promise<void> {
    const { htmlTitle: title = '' } = options
    // Taken before the first wait, since another document may be the current one when the page is
    // ready. #exportMarkdown and #exportPdf keep the same order.
    const origin = this.#editor.exportOrigin()
    try {
      // Header and footer belong to paper.
      const content = await this.#buildPage({ ...options, header: undefined, footer: undefined }, title)
      this.#editor.EXPORT({ type: 'styledHtml', content }, origin)
    } catch (error) {
      fail(error, t('editor.export.failed', { type: title || 'html' }), messageOf(error))
    }
  }

  async #exportMarkdown(type: PandocExportType): Promise<void> {
    const { vorna } = this.view
    const origin = this.#editor.exportOrigin()
    try {
      const { exportReferenceDocx, superSubScript, footnote, textDirection } = this.#preferences
      const referenceDocx = type === 'docx' ? exportReferenceDocx : ''
      // The same reader goes to #readReview, so that the texts for the review are written by the
      // same rules as the content.
      const reader = { countsFormulas: type === 'latex', sharesNotes: type === 'docx' }
      const content = escapeNames(vorna.getMarkdownForExport('accept-all', reader), footnote)
      // Read before the wait for the drawings: an edit made meanwhile would otherwise leave
      // content and review with different states of the document.
      const review = this.#readReview(reader)
      const diagrams = await drawPictures(vorna)
      const rules = { superSubScript, footnote, textDirection, linkSchemes: LINK_SCHEMES }
      this.#editor.EXPORT({ type, content, referenceDocx, ...rules, diagrams, review }, origin)
    } catch (error) {
      fail(error, t('editor.export.failed', { type: type.toUpperCase() }), messageOf(error))
    }
  }

  /**
   * Without marks there is no review. Otherwise "clean" comes from the same call as the content of
   * #exportMarkdown, and only "tracked" is read in another mode.
   */
  #readReview(reader: IExportReader): ExportRequest['review'] {
    const { vorna } = this.view
    const marks = vorna.getCriticMarks().length
    if (marks === 0) return undefined
    const { footnote } = this.#preferences
    return {
      marks,
      tracked: escapeNames(vorna.getMarkdownForExport('tracked', reader), footnote),
      clean: escapeNames(vorna.getMarkdownForExport('accept-all', reader), footnote),
    }
  }

  async #exportPdf(options: ExportOptions): Promise<void> {
    const { pageSize, pageSizeWidth, pageSizeHeight, isLandscape } = options
    const pageOptions = { pageSize, pageSizeWidth, pageSizeHeight, isLandscape }
    const origin = this.#editor.exportOrigin()
    try {
      // Only an ending is cut: "notes.md" gives "notes", and "a.md.txt" stays whole. Without an
      // origin the title is undefined, and #buildPage puts an empty one in its place.
      const title = origin?.filename.replace(/\.md$/, '')
      this.#editor.EXPORT({ type: 'pdf', content: await this.#buildPage(options, title), pageOptions }, origin)
    } catch (error) {
      const format = { type: 'PDF' }
      fail(error, t('editor.export.failed', format), t('editor.export.errorExporting', format))
    }
  }

  async #print(options: ExportOptions): Promise<void> {
    try {
      // Resolves once pictures and fonts have loaded or failed, or their time limit is over; an
      // earlier response could print blanks.
      await this.#printer.renderMarkdown(await this.#buildPage(options), this.#preferences.textDirection)
      this.#editor.PRINT_RESPONSE()
    } catch (error) {
      const title = this.#editor.currentFile?.filename ?? ''
      fail(error, t('editor.print.failed'), t('editor.print.error', { title }))
      // The page may already stand in the window when loading its fonts fails.
      this.#printer.clearup()
    }
  }

  async #buildPage(options: ExportOptions, title = ''): Promise<string> {
    const { vorna } = this.view
    const dir = this.#preferences.textDirection
    // Handed on as a promise, not awaited here: exportStyledHTML notes the folder of the document
    // before its own first wait, and a wait at this point would let another document become the
    // current one before that.
    const extraCss = getCssForOptions(options)
    // Whoever prints a PDF looks for its pictures, and tells of them.
    const onMissing = options.type === 'pdf' ? undefined : tellMissing
    return exportStyledHTML(vorna, vorna.getMarkdown(), { ...options, title, extraCss, dir, onMissing })
  }
}

/**
 * An Error with an empty message gets the general text too, as does anything thrown that is no
 * Error.
 */
const messageOf = (error: unknown): string => (error instanceof Error && error.message) || t('editor.export.error')

/** It stays until the document is on its way. */
function tellWork(type: ExportOptions['type'], filename = ''): void {
  const label = EXPORT_FORMATS.find((format) => format.type === type)?.labelKey ?? 'menu.file.print'
  const notice = {
    topic: 'export',
    type: 'info',
    title: `${t(label)} …`,
    message: escapeHTML(filename),
    time: 0,
  } as const
  notification.notify(notice).catch(() => {})
}

/** The document goes out all the same. */
function tellMissing(paths: string[]): void {
  // Escaped one by one before they are joined, because the line breaks between them have to remain
  // markup.
  const message = `${t('dialog.fileNotFound')}: ${paths.map(escapeHTML).join('<br>')}`
  notification.notify({ title: t('dialog.exportWarning'), type: 'warning', message }).catch(() => {})
}

/** Joined chapters can each have a note "1". */
function tellSharedNames(names: readonly string[]): void {
  if (names.length === 0) return
  // Seven names show five and "…"; exactly five show no "…".
  const shown = names.slice(0, 5).map((name) => `[^${name}]`)
  const list = (shown.length < names.length ? [...shown, '…'] : shown).join(', ')
  const message = escapeHTML(t('editor.export.sharedNoteNames', { names: list }))
  notification.notify({ title: t('dialog.exportWarning'), type: 'warning', message }).catch(() => {})
}

/**
 * Escapes both texts itself, so callers pass them plain; escaped before, they would show their
 * entities. It does not throw again.
 */
function fail(error: unknown, title: string, message: string): void {
  console.error('Failed to export document:', error)
  notification.notify({ title: escapeHTML(title), type: 'error', message: escapeHTML(message) }).catch(() => {})
}
