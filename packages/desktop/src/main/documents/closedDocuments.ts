/** Documents that no tab holds, for a page that corrects their addresses after a move. */
import { readdir, stat } from 'node:fs/promises'
import { join } from 'node:path'
import type { Win } from 'runtime'
import { hasMarkdownExtension } from '../../common/filesystem'
import type { RawDocument } from '../../common/records'
import { isDirectory, isFile, writeMarkdownFile } from '../filesystem'
import { describeState } from '../filesystem/fileStamp'
import { getReadStamp } from '../filesystem/markdown'
import { handleMessage } from '../ipc'
import { openFilesOf } from '../watcher'
import { fileTurns } from './fileTurns'

export function registerClosedDocuments(): void {
  handleMessage('ov::list-documents', (_win, path) => listDocuments(path))
  handleMessage('ov::read-document', async (win, pathname) => (await read(win, pathname)).markdown)
  handleMessage('ov::change-document', changeDocument)
}

async function listDocuments(path: string): Promise<string[]> {
  const paths = isDirectory(path) ? (await readdir(path, { recursive: true })).map((way) => join(path, way)) : [path]
  return paths.filter((name) => hasMarkdownExtension(name) && !/[\\/]node_modules[\\/]/.test(name) && isFile(name))
}

async function read(win: Win, pathname: string): Promise<RawDocument> {
  const files = openFilesOf(win)
  if (!files) throw new Error('This window has no documents.')
  return files.read(pathname)
}

/** Only while the file holds the text that the change was made for. */
const changeDocument = (win: Win, pathname: string, before: string, after: string): Promise<void> =>
  fileTurns.take([pathname], async () => {
    const doc = await read(win, pathname)
    const known = getReadStamp(doc)
    const lastLook = async () => {
      const isSame = known && describeState(known) === describeState(await stat(pathname))
      if (doc.markdown !== before || !isSame) throw new Error(`"${pathname}" has been changed meanwhile.`)
    }
    await writeMarkdownFile(pathname, after, doc, lastLook)
  })
