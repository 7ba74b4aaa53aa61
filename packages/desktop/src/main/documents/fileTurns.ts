import { sep } from 'node:path'
import type { Win } from 'runtime'
import { Turns } from '../filesystem/turns'
import { openFilesOf } from '../watcher'
import { unfollowedMoves } from './unfollowedMoves'

/** Saves, renames and moves of one file happen, and are answered, in the order in which they were asked for. */
export const fileTurns = new Turns()

/**
 * Gives a file or a folder another path. Saves that are under way would else put a file back in its old place; those
 * that the page sends before it hears of the new path follow there.
 */
export function movePath(win: Win, from: string, to: string, move: () => Promise<unknown>): Promise<void> {
  const files = openFilesOf(win)
  const isMoved = (path: string) => path === from || path.startsWith(from + sep)
  const open = files?.paths.filter(isMoved) ?? []
  return fileTurns.take([from, to, ...open], async () => {
    unfollowedMoves.begin(from, to)
    try {
      await move()
    } catch (error) {
      unfollowedMoves.end(from, to)
      throw error
    }
    for (const path of files?.paths.filter(isMoved) ?? []) files?.moved(path, to + path.slice(from.length))
  })
}
