/**
 * After a move, a page corrects the addresses in many documents. Should the application end meanwhile, the next one finds
 * here what is left to do.
 */
import { existsSync } from 'node:fs'
import { join, sep } from 'node:path'
import type { Move } from '../../common/records'
import { isFile } from '../filesystem'
import { replaceFileSync } from '../filesystem/replaceFile'
import { readSmallFile } from '../filesystem/smallFiles'
import { log } from '../logger'

const isWithin = (folder: string, path: string): boolean => path === folder || path.startsWith(folder + sep)

class UnfollowedMoves {
  #file = ''
  #moves: Move[] = []
  /** Those of an earlier run that no window has taken on yet. */
  #left = new Set<Move>()

  open(folder: string): void {
    this.#file = join(folder, 'moves.json')
    try {
      const stored: Move[] = existsSync(this.#file) ? JSON.parse(readSmallFile(this.#file)) : []
      this.#moves = stored.filter(({ src, dest }) => [src, dest].every((path) => typeof path === 'string'))
    } catch (error) {
      log.error('The moves of the last run are unreadable:', error)
    }
    this.#left = new Set(this.#moves)
  }

  begin(src: string, dest: string): void {
    this.#store([...this.#moves, { src, dest, since: Date.now() }])
  }

  end(src: string, dest: string): void {
    const others = this.#moves.filter((move) => move.src !== src || move.dest !== dest)
    if (others.length < this.#moves.length) this.#store(others)
  }

  /** What has happened in a folder, for the window that shows it. */
  takeWithin(folder: string): Move[] {
    const found = [...this.#left].filter(({ src, dest }) => isWithin(folder, src) || isWithin(folder, dest))
    for (const move of found) this.#left.delete(move)
    return found.filter((move) => {
      const hasHappened = isDone(move)
      if (!hasHappened) this.end(move.src, move.dest)
      return hasHappened
    })
  }

  /** Where a file is that had this path when the last run ended. */
  placeOf(path: string): string {
    const move = [...this.#left].find((move) => isWithin(move.src, path) && isDone(move))
    return move ? move.dest + path.slice(move.src.length) : path
  }

  #store(moves: Move[]): void {
    this.#moves = moves
    try {
      if (this.#file) replaceFileSync(this.#file, JSON.stringify(moves))
    } catch (error) {
      // The move itself matters more.
      log.error('A move could not be noted down:', error)
    }
  }
}

/** A folder that went to another disk may have left a part behind. */
const isDone = ({ src, dest }: Move): boolean => existsSync(dest) && !isFile(src)

export const unfollowedMoves = new UnfollowedMoves()
