/*
 * Rebuilds a text from its older state and one change.
 */
import type { TextChange } from './records'

/**
 * "abcdef" with head 2, insert "X" and tail 1 becomes "abXf". Counting from the length matters: at
 * tail 0, `slice(-0)` would append the whole text.
 */
export const applyChange = (text: string, { head, insert, tail }: TextChange): string =>
  text.slice(0, head) + insert + text.slice(text.length - tail)
