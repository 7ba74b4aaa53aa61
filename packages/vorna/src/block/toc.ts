import type { ITocEntry } from '../types'
import type { Vorna } from '../vorna'
import type { Parent } from './base/parent'

/** The top-level headings, in order. */
export function getTOC(_vorna: Vorna): ITocEntry[] {
  throw new Error('soon')
}

/** The heading's key: the same as long as the live block lives. */
export function stableSlug(_heading: Parent): string {
  throw new Error('soon')
}

/** The anchor that GitHub gives a heading. Not unique. */
export function generateGithubSlug(_text: string): string {
  throw new Error('soon')
}
