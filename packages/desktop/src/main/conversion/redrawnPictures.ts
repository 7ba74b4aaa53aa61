/** Pages show pictures that other programs do not, and draw them anew for these. */
import { randomUUID } from 'node:crypto'
import type { Win } from 'runtime'
import type { DrawnPicture } from '../../common/records'
import { onMessage, push } from '../ipc'

/** Milliseconds that drawing may take longer than it usually does, for all pictures of a document. */
const PATIENCE = 15_000
/** A few bytes can say that they are larger than any photo. */
const usualTimeFor = (address: string): number => 500 + address.length / 1000
const waiting = new Map<string, (picture: DrawnPicture | null) => void>()

export function registerPictureHandlers(): void {
  onMessage('ov::picture-drawn', (_win, { id, picture }) => waiting.get(id)?.(picture))
}

/** In the order of their addresses, which hold them. */
export async function redrawPictures(win: Win, addresses: string[]): Promise<Array<DrawnPicture | null>> {
  const drawn: Array<DrawnPicture | null> = []
  let patience = PATIENCE
  // One after another, as each takes much memory.
  for (const address of addresses) {
    const start = Date.now()
    const usual = usualTimeFor(address)
    drawn.push(patience > 0 ? await redraw(win, address, usual + patience) : null)
    patience -= Math.max(0, Date.now() - start - usual)
  }
  return drawn
}

/** Nobody draws in a window that has closed. */
async function redraw(win: Win, address: string, patience: number): Promise<DrawnPicture | null> {
  if (win.isDestroyed) return null
  const id = randomUUID()
  let giveUp = () => {}
  const drawn = new Promise<DrawnPicture | null>((resolve) => {
    waiting.set(id, resolve)
    giveUp = () => resolve(null)
  })
  const timer = setTimeout(giveUp, patience)
  win.once('closed', giveUp)
  push(win, 'ov::draw-picture', { id, address })
  const picture = await drawn
  clearTimeout(timer)
  win.off('closed', giveUp)
  waiting.delete(id)
  return picture
}
