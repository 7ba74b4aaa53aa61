/** Pages show pictures that other programs do not, and draw them anew for these. */
import { randomUUID } from 'node:crypto'
import { readdir, readFile } from 'node:fs/promises'
import { join } from 'node:path'
import type { Win } from 'runtime'
import type { DrawnPicture } from '../../common/records'
import { onMessage, push } from '../ipc'

type Answer = ReadonlyArray<DrawnPicture | null>

/** Milliseconds after which a document goes out with its pictures as they are. */
const PATIENCE = 30_000
const waiting = new Map<string, (pictures: Answer) => void>()

export function registerPictureHandlers(): void {
  onMessage('ov::pictures-drawn', (_win, { id, pictures }) => waiting.get(id)?.(pictures))
}

/** Those of a folder that can be drawn, by the names of their files. */
export async function redrawPictures(win: Win, folder: string): Promise<Map<string, DrawnPicture>> {
  const names = await readdir(folder)
  const addresses = names.map(async (name) => {
    if (name.endsWith('.tex'))
      return `data:application/x-tex,${encodeURIComponent(await readFile(join(folder, name), 'utf8'))}`
    // The browser tells other kinds by themselves.
    const type = name.endsWith('.svg') ? 'svg+xml' : 'png'
    return `data:image/${type};base64,${await readFile(join(folder, name), 'base64')}`
  })
  const pictures = await draw(win, await Promise.all(addresses))
  return new Map(names.flatMap((name, index) => (pictures[index] ? [[name, pictures[index]]] : [])))
}

/** Nobody draws in a window that has closed. */
async function draw(win: Win, addresses: string[]): Promise<Answer> {
  const id = randomUUID()
  let giveUp = () => {}
  const drawn = new Promise<Answer>((resolve) => {
    waiting.set(id, resolve)
    giveUp = () => resolve([])
  })
  const timer = setTimeout(giveUp, PATIENCE)
  win.once('closed', giveUp)
  if (win.isDestroyed) giveUp()
  push(win, 'ov::draw-pictures', { id, addresses })
  const pictures = await drawn
  clearTimeout(timer)
  win.off('closed', giveUp)
  waiting.delete(id)
  return pictures
}
