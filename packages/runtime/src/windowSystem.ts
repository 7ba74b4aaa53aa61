/**
 * What the browser's protocol has no word for, asked of the window manager. On X11 the small program
 * wmctrl speaks to it; elsewhere the answer is that it cannot be done.
 */
import { findProgram, run } from './programs'
import type { Bounds } from './types'

interface Listed {
  id: string
  title: string
  bounds: Bounds
}

async function listWindows(): Promise<Listed[]> {
  const { output } = await run('wmctrl', ['-l', '-G'])
  return output.split('\n').flatMap((line) => {
    const [, id, x, y, width, height, title] =
      /^(\S+)\s+\S+\s+(-?\d+)\s+(-?\d+)\s+(\d+)\s+(\d+)\s+\S+\s(.*)$/.exec(line) ?? []
    if (!id) return []
    const bounds = { x: Number(x), y: Number(y), width: Number(width), height: Number(height) }
    return [{ id, title: title ?? '', bounds }]
  })
}

/** Two windows may carry one title: the nearer one is meant. */
export async function findSystemId(title: string, at: Bounds): Promise<string | undefined> {
  if (!process.env.DISPLAY || !findProgram('wmctrl')) return undefined
  const distance = ({ bounds }: Listed) =>
    Math.abs(bounds.x - at.x) +
    Math.abs(bounds.y - at.y) +
    Math.abs(bounds.width - at.width) +
    Math.abs(bounds.height - at.height)
  const found = (await listWindows()).filter((listed) => listed.title.startsWith(title))
  return found.sort((a, b) => distance(a) - distance(b))[0]?.id
}

export async function keepAbove(systemId: string, on: boolean): Promise<boolean> {
  const { code } = await run('wmctrl', ['-i', '-r', systemId, '-b', `${on ? 'add' : 'remove'},above`])
  return code === 0
}
