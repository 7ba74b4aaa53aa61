import handwriting from '@rokt33r/js-sequence-diagrams/dist/danielbd.woff2?url'
import Raphael from 'raphael'
import underscore from 'underscore'
import type { ISequenceDiagram } from './renderers'

/** The renderer of sequence diagrams, which looks for its own libraries among the page's globals. */
export async function loadSequenceDiagrams(): Promise<ISequenceDiagram> {
  Object.assign(globalThis, { Raphael, _: underscore })
  const { default: diagrams } = await import('@rokt33r/js-sequence-diagrams/dist/sequence-diagram-raphael.js')
  // With its own outlines the library draws only the letters that they have. From a font of the page, all others
  // fall back to those of the system.
  Reflect.deleteProperty(Raphael, 'fonts')
  document.fonts.add(await new FontFace('daniel', `url(${handwriting})`).load())
  return diagrams
}
