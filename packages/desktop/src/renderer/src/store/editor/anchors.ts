/** Places in a document that links name. */
import { watch } from 'vue'
import { bus } from '../../bus'
import type { EditorState } from './state'

/** A heading's anchor as other programs know it: the letters of every language stay. */
export const toAnchor = (heading: string): string =>
  heading
    .trim()
    .toLowerCase()
    .replace(/[^\p{L}\p{M}\p{N}_\s-]/gu, '')
    .replace(/\s/g, '-')

export function decodeAnchor(anchor: string): string {
  try {
    return decodeURIComponent(anchor)
  } catch {
    return anchor
  }
}

/** So long a book may take to be read to its end. */
const READING_TIME = 10_000

export function createAnchors({ currentFile, listToc }: Pick<EditorState, 'currentFile' | 'listToc'>) {
  /** False when the document has no such place. */
  function goToAnchor(anchor: string): boolean {
    const element = document.getElementById(anchor)
    const heading =
      listToc.value.find(({ githubSlug }) => githubSlug === anchor) ??
      (element ? undefined : listToc.value.find(({ content }) => toAnchor(content) === decodeAnchor(anchor)))
    if (heading) {
      bus.emit('scroll-to-header', heading.slug)
      bus.emit('caret-to-header', heading.slug)
    } else if (element) bus.emit('scroll-to-anchor-element', element)
    return Boolean(heading ?? element)
  }

  /** In a document that has just come to the front: its headings are known once it is read. */
  function goToAnchorWhenRead(anchor: string): void {
    const tab = currentFile.value
    if (goToAnchor(anchor)) return
    const stop = watch([listToc, currentFile], () => {
      if (currentFile.value !== tab || goToAnchor(anchor)) stop()
    })
    setTimeout(stop, READING_TIME)
  }

  return { goToAnchor, goToAnchorWhenRead }
}
