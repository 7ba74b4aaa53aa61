/** What draws diagrams. Each is large and arrives with the first diagram of its kind. */
import type { DiagramType } from '../types'
import type { Diagram } from './plantuml'

type DrawAside = typeof import('./aside')['drawAside']

interface IRenderers {
  mermaid: DrawAside
  'vega-lite': typeof import('./charts')['drawChart']
  plantuml: typeof Diagram
  flowchart: DrawAside
  sequence: DrawAside
}

const loadAside = async () => (await import('./aside')).drawAside

const load: { readonly [K in DiagramType]: () => Promise<IRenderers[K]> } = {
  mermaid: loadAside,
  'vega-lite': async () => (await import('./charts')).drawChart,
  plantuml: async () => (await import('./plantuml')).Diagram,
  flowchart: loadAside,
  sequence: loadAside,
}
interface IRendererCache {
  get<K extends DiagramType>(kind: K): IRenderers[K] | undefined
  set<K extends DiagramType>(kind: K, renderer: IRenderers[K]): unknown
  has(kind: string): boolean
  readonly size: number
}

/** Those that have arrived, for the editor and the export alike. */
const rendererCache: IRendererCache = new Map()

/** One that cannot be loaded leaves nothing behind, so that the next diagram tries again. */
export async function loadRenderer<K extends DiagramType>(kind: K): Promise<IRenderers[K]> {
  const known = rendererCache.get(kind)
  if (known) return known
  if (!Object.hasOwn(load, kind)) throw new Error(`Unknown diagram name ${kind}`)
  const renderer = await load[kind]()
  rendererCache.set(kind, renderer)
  return renderer
}
