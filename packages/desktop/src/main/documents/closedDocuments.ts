/** Documents that no tab holds, for a page that corrects their addresses after a move. */
import { readdir, readFile, stat } from 'node:fs/promises'
import { join } from 'node:path'
import type { Win } from 'runtime'
import { hasMarkdownExtension } from '../../common/filesystem'
import type { WantedDocuments } from '../../common/records'
import { isDirectory, isFile, writeMarkdownFile } from '../filesystem'
import { describeState } from '../filesystem/fileStamp'
import { getReadStamp } from '../filesystem/markdown'
import { handleMessage, onMessage } from '../ipc'
import { fileTurns } from './fileTurns'
import { loadDocument } from './load'
import { unfollowedMoves } from './unfollowedMoves'

/**
 * The first three channels belong to one correction: the page lists the candidates, reads one, and
 * sends back the text that it read together with the new one. The last ends the wait that
 * `movePath` began for the same pair of paths.
 */
export function registerClosedDocuments(): void {
  handleMessage('ov::list-documents', (_win, path, wanted) => listDocuments(path, wanted))
  handleMessage('ov::read-document', async (_win, pathname) => (await loadDocument(pathname)).markdown)
  handleMessage('ov::change-document', changeDocument)
  onMessage('ov::move-followed', (_win, { src, dest }) => unfollowedMoves.end(src, dest))
}

/** Documents of others, or no folders at all for who looks at them. */
const isPassedOver = (name: string): boolean => name.startsWith('.') || name === 'node_modules'

/**
 * Hands out one path at a time, depth first. A folder that cannot be read counts as empty. A
 * symbolic link to a folder is no directory here, so links that lead in a circle cannot keep the
 * walk going.
 */
async function* documentsIn(folder: string): AsyncGenerator<string> {
  const entries = await readdir(folder, { withFileTypes: true }).catch(() => [])
  for (const entry of entries) {
    const path = join(folder, entry.name)
    if (entry.isDirectory()) {
      if (!isPassedOver(entry.name)) yield* documentsIn(path)
    } else if (hasMarkdownExtension(entry.name) && isFile(path)) yield path
  }
}

/** In addresses, all but plain letters and digits can be written in several ways. */
const patternOf = (name: string): RegExp => new RegExp(name.replace(/[^a-z\d]/gi, '.{1,12}?'), 'i')

async function listDocuments(path: string, { name, before }: WantedDocuments = {}): Promise<string[]> {
  // `my file.md` becomes `my.{1,12}?file.{1,12}?md` and so also finds `my%20file.md`. Without a
  // name, the content is not even read.
  const pattern = name && patternOf(name)
  // Read as latin1, a byte is one character in whatever encoding, so an `é` in UTF-8 takes two of
  // the twelve that the pattern allows.
  const isWanted = async (document: string): Promise<boolean> =>
    (!pattern || pattern.test(await readFile(document, 'latin1'))) &&
    (before === undefined || (await stat(document)).mtimeMs < before)
  const documents = isDirectory(path)
    ? documentsIn(path)
    : [path].filter((one) => hasMarkdownExtension(one) && isFile(one))
  const found: string[] = []
  for await (const document of documents) if (await isWanted(document).catch(() => false)) found.push(document)
  return found
}

/** Only while the file holds the text that the change was made for. */
const changeDocument = (_win: Win, pathname: string, before: string, after: string): Promise<void> =>
  fileTurns.take([pathname], async () => {
    const doc = await loadDocument(pathname)
    const known = getReadStamp(doc)
    // The text shows whether the page worked on an older version, the stamp whether something
    // wrote to the file after the read above. Without a stamp nothing can be compared, and the
    // change is refused.
    const lastLook = async () => {
      const isSame = known && describeState(known) === describeState(await stat(pathname))
      if (doc.markdown !== before || !isSame) throw new Error(`"${pathname}" has been changed meanwhile.`)
    }
    await writeMarkdownFile(pathname, after, doc, lastLook)
  })
