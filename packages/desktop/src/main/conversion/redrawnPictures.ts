/** Pages show pictures that other programs do not, and draw them anew for these. */
import { randomUUID } from 'node:crypto'
import type { Win } from 'runtime'
import type { DrawnPicture } from '../../common/records'
import { onMessage, push } from '../ipc'

type Answer = ReadonlyArray<DrawnPicture | null>

/** Milliseconds after which a document goes out without them. */
const PATIENCE = 30_000
const waiting = new Map<string, (pictures: Answer) => void>()

export function registerPictureHandlers(): void {
  onMessage('ov::pictures-drawn', (_win, { id, pictures }) => waiting.get(id)?.(pictures))
}

/** In the order of their addresses, which hold them. Nobody draws in a window that has closed. */
export async function redrawPictures(win: Win, addresses: string[]): Promise<Answer> {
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
