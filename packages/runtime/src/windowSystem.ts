/**
 * What the browser's protocol has no word for, asked of the window manager. Only that of X11 can be asked;
 * elsewhere the answer is that it cannot be done.
 */
import type { Bounds } from './types'
import { XServer } from './x11'

const distance = (a: Bounds, b: Bounds): number =>
  Math.abs(a.x - b.x) + Math.abs(a.y - b.y) + Math.abs(a.width - b.width) + Math.abs(a.height - b.height)

/** Two windows may carry one title: the nearer one is meant. */
async function findWindow(server: XServer, title: string, at: Bounds): Promise<number | undefined> {
  const found: Array<{ id: number; distance: number }> = []
  for (const id of await server.windows()) {
    // Any of them may close meanwhile.
    const isNamed = await server.title(id).then(
      (text) => text.startsWith(title),
      () => false,
    )
    const bounds = isNamed && (await server.bounds(id).catch(() => null))
    if (bounds) found.push({ id, distance: distance(bounds, at) })
  }
  return found.sort((a, b) => a.distance - b.distance)[0]?.id
}

async function visit<Answer>(use: (server: XServer) => Promise<Answer>): Promise<Answer | undefined> {
  const { DISPLAY } = process.env
  return DISPLAY ? XServer.visit(DISPLAY, use).catch(() => undefined) : undefined
}

/** Number of the window, as other programs take it. */
export async function findSystemId(title: string, at: Bounds): Promise<string | undefined> {
  const id = await visit((server) => findWindow(server, title, at))
  return id === undefined ? undefined : `0x${id.toString(16)}`
}

/** Answers whether that was possible. */
export async function keepAbove(title: string, at: Bounds, on: boolean): Promise<boolean> {
  const isDone = await visit(async (server) => {
    const id = await findWindow(server, title, at)
    return id !== undefined && (await server.setState(id, '_NET_WM_STATE_ABOVE', on))
  })
  return isDone ?? false
}
