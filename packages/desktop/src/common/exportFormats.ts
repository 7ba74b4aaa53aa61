/** The formats that documents are exported to. */
import type { ExportType } from './records'

export interface ExportFormat {
  type: ExportType
  /** Of its menu item. */
  labelKey: string
  extension: string
  /** For the system's file dialog. */
  filter: { name: string; extensions: string[] }
  /** What pandoc calls it. The application writes the others itself. */
  pandocWriter?: string
  /** Suggestions can stay suggestions there. */
  keepsTrackedChanges?: true
  /** Pictures stay files of their own. */
  namesPictures?: true
  /** It lists the headings by itself. */
  listsContents?: true
}

export const EXPORT_FORMATS: readonly ExportFormat[] = [
  {
    type: 'styledHtml',
    labelKey: 'menu.file.exportHtml',
    extension: '.html',
    filter: { name: 'Hypertext Markup Language', extensions: ['html'] },
  },
  {
    type: 'pdf',
    labelKey: 'menu.file.exportPdf',
    extension: '.pdf',
    filter: { name: 'Portable Document Format', extensions: ['pdf'] },
  },
  {
    type: 'docx',
    labelKey: 'menu.file.exportDocx',
    extension: '.docx',
    filter: { name: 'Word Document', extensions: ['docx'] },
    pandocWriter: 'docx',
    keepsTrackedChanges: true,
  },
  {
    type: 'rtf',
    labelKey: 'menu.file.exportRtf',
    extension: '.rtf',
    filter: { name: 'Rich Text Format', extensions: ['rtf'] },
    pandocWriter: 'rtf',
    listsContents: true,
  },
  {
    type: 'odt',
    labelKey: 'menu.file.exportOdt',
    extension: '.odt',
    filter: { name: 'OpenDocument Text', extensions: ['odt'] },
    pandocWriter: 'odt',
    listsContents: true,
  },
  {
    type: 'latex',
    labelKey: 'menu.file.exportLatex',
    extension: '.tex',
    filter: { name: 'LaTeX Document', extensions: ['tex'] },
    pandocWriter: 'latex',
    namesPictures: true,
  },
  {
    type: 'mediawiki',
    labelKey: 'menu.file.exportMediawiki',
    extension: '.wiki',
    filter: { name: 'MediaWiki Markup', extensions: ['wiki'] },
    pandocWriter: 'mediawiki',
    namesPictures: true,
  },
  {
    type: 'epub',
    labelKey: 'menu.file.exportEpub',
    extension: '.epub',
    filter: { name: 'EPUB Book', extensions: ['epub'] },
    pandocWriter: 'epub3',
  },
]
