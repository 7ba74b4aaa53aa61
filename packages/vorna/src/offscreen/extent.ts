import type { IBlockState } from '../types'

/** What a block takes in the page, as far as its text tells. */
interface IExtent {
  characters: number
  /** Lines of text, with the space around blocks counted in. */
  lines: number
}

const CHARACTERS_A_LINE = 80

/** Good enough to scroll by; nothing is laid out for it. */
export function extentOf(state: IBlockState): IExtent {
  const extent = { characters: 0, lines: 0 }
  add(state, extent)
  return extent
}

function add(state: IBlockState, extent: IExtent) {
  if ('children' in state) {
    const { lines } = extent
    for (const child of state.children) add(child, extent)
    // The cells of a row stand side by side.
    if (state.name === 'table.row') extent.lines = lines + 1.5
    return
  }
  extent.characters += state.text.length
  extent.lines += 0.6 + linesOf(state.text)
}

function linesOf(text: string): number {
  let lines = 0
  let start = 0
  for (let end = text.indexOf('\n'); end >= 0; end = text.indexOf('\n', start)) {
    lines += Math.ceil((end - start) / CHARACTERS_A_LINE) || 1
    start = end + 1
  }
  return lines + (Math.ceil((text.length - start) / CHARACTERS_A_LINE) || 1)
}
