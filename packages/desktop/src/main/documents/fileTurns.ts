import { existsSync } from 'node:fs'
import type { Win } from 'runtime'
import { Turns } from '../filesystem/turns'

/** Saves, renames and moves of one file happen, and are answered, in the order in which they were asked for. */
export const fileTurns = new Turns()

/** A message that was on its way when the page was told of a new path has arrived by then, in milliseconds. */
const CROSSING_TIME = 1000

const moves = new Map<string, { from: string; to: string; time: number }>()
const keyOf = (win: Win, tabId: string): string => `${win.id} ${tabId}`

/** The tab gets a new path. Its page may have sent a save to the old one before it hears of that. */
export function rememberMove(win: Win, tabId: string, from: string, to: string): void {
  moves.set(keyOf(win, tabId), { from, to, time: performance.now() })
}

/** The path that a save of the tab is meant for. */
export function followMove(win: Win, tabId: string, path: string): string {
  const move = moves.get(keyOf(win, tabId))
  if (move?.from !== path) return path
  const isCrossing = performance.now() - move.time < CROSSING_TIME
  return isCrossing || (!existsSync(path) && existsSync(move.to)) ? move.to : path
}
