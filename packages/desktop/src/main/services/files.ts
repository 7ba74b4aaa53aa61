/**
 * Files and paths for the pages, which have no access to the disk of their own. The tests answer false
 * on any error; everything else rejects with the system's message. Documents have channels of their own.
 */
import { statSync } from 'node:fs'
import { access, cp, lstat, mkdir, readdir, readFile, unlink, writeFile } from 'node:fs/promises'
import { dirname } from 'node:path'
import { movePath } from '../documents/fileTurns'
import { isDirectory, isFile, isImageFile, isSamePathSync } from '../filesystem'
import { moveEntry } from '../filesystem/move'
import { answerSync, handleMessage } from '../ipc'

/** Never overwrites. */
async function move(source: string, target: string): Promise<void> {
  const isOccupied = await lstat(target).then(
    () => source === target || !isSamePathSync(source, target),
    () => false,
  )
  if (isOccupied) throw Object.assign(new Error(`EEXIST: file already exists, ${target}`), { code: 'EEXIST' })
  await lstat(source)
  await mkdir(dirname(target), { recursive: true })
  await moveEntry(source, target)
}

function isExecutable(path: string): boolean {
  try {
    const status = statSync(path)
    return status.isFile() && (process.platform === 'win32' || (status.mode & 0o111) !== 0)
  } catch {
    return false
  }
}

export function registerFsHandlers(): void {
  handleMessage('ov::fs::is-file', (_win, path) => isFile(path))
  handleMessage('ov::fs::is-directory', (_win, path) => isDirectory(path))
  handleMessage('ov::fs::copy', (_win, source, target) =>
    // In a copied folder a link leads to the copy of its file; one that is copied alone leads where it led.
    cp(source, target, { recursive: true, verbatimSymlinks: isDirectory(source) }),
  )
  handleMessage('ov::fs::ensure-dir', async (_win, path) => {
    await mkdir(path, { recursive: true })
  })
  handleMessage('ov::fs::output-file', async (_win, path, data) => {
    await mkdir(dirname(path), { recursive: true })
    await writeFile(path, data)
  })
  handleMessage('ov::fs::move', (win, source, target) => movePath(win, source, target, () => move(source, target)))
  handleMessage('ov::fs::write-file', (_win, path, data) => writeFile(path, data))
  handleMessage('ov::fs::read-file', (_win, path, encoding) =>
    // An encoding that Node lacks rejects.
    encoding ? readFile(path, { encoding: encoding as BufferEncoding }) : readFile(path),
  )
  handleMessage('ov::fs::path-exists', (_win, path) =>
    access(path).then(
      () => true,
      () => false,
    ),
  )
  handleMessage('ov::fs::unlink', (_win, path) => unlink(path))
  handleMessage('ov::fs::readdir', (_win, path) => readdir(path))
  handleMessage('ov::fs::is-executable', (_win, path) => isExecutable(path))
}

export function registerPathHandlers(): void {
  handleMessage('ov::paths::is-image', (_win, path) => isImageFile(path))
  answerSync('ov::paths::is-same-sync', (_win, a, b) => isSamePathSync(a, b))
}
