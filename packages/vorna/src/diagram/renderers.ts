/** The libraries that draw diagrams. Each is large and arrives with the first diagram of its kind. */
import type { DiagramType } from '../types'
import type { Diagram } from './plantuml'

export interface ISequenceDiagram {
  parse(source: string): { drawSVG(target: HTMLElement, options: { theme: string }): void }
}

interface IRenderers {
  mermaid: typeof import('mermaid')['default']
  'vega-lite': typeof import('./charts')['drawChart']
  plantuml: typeof Diagram
  flowchart: typeof import('flowchart.js')
  sequence: ISequenceDiagram
}

const load: { readonly [K in DiagramType]: () => Promise<IRenderers[K]> } = {
  mermaid: async () => (await import('mermaid')).default,
  'vega-lite': async () => (await import('./charts')).drawChart,
  plantuml: async () => (await import('./plantuml')).Diagram,
  flowchart: async () => (await import('flowchart.js')).default,
  sequence: async () => (await import('./sequence')).loadSequenceDiagrams(),
}

interface IRendererCache {
  get<K extends DiagramType>(kind: K): IRenderers[K] | undefined
  set<K extends DiagramType>(kind: K, renderer: IRenderers[K]): unknown
  has(kind: string): boolean
  readonly size: number
}

/** Those that have arrived, for the editor and the export alike. */
export const rendererCache: IRendererCache = new Map()

/** One that cannot be loaded leaves nothing behind, so that the next diagram tries again. */
export async function loadRenderer<K extends DiagramType>(kind: K): Promise<IRenderers[K]> {
  const known = rendererCache.get(kind)
  if (known) return known
  if (!Object.hasOwn(load, kind)) throw new Error(`Unknown diagram name ${kind}`)
  const renderer = await load[kind]()
  rendererCache.set(kind, renderer)
  return renderer
}
