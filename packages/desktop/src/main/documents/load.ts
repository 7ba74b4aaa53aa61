import type { RawDocument } from '../../common/records'
import { app } from '../application'
import { loadMarkdownFile } from '../filesystem'

/** As the user wants documents to be read at this moment. `own` is the encoding that the document had so far. */
export function loadDocument(pathname: string, own = 'utf8'): Promise<RawDocument> {
  const { preferences } = app
  const isKnown = own !== 'utf8'
  return loadMarkdownFile(
    pathname,
    preferences.getPreferredEol(),
    !isKnown && preferences.getItem('autoGuessEncoding'),
    preferences.getItem('trimTrailingNewline'),
    preferences.getItem('autoNormalizeLineEndings'),
    isKnown ? own : preferences.getItem('defaultEncoding'),
  )
}
