import type { IBlockState } from '../types'

/** What is to stand for a text of a document. The second one tells of which block it is, or a part of it. */
export type Rewrite = (text: string, block: IBlockState) => string

/** The same block where nothing changes. */
export function rewriteBlock(state: IBlockState, rewrite: Rewrite): IBlockState {
  if ('text' in state) {
    const text = rewrite(state.text, state)
    return text === state.text ? state : { ...state, text }
  }
  const children = state.children.map((child) => rewriteBlock(child, rewrite))
  const isSame = children.every((child, index) => child === state.children[index])
  return isSame ? state : Object.assign({}, state, { children })
}
