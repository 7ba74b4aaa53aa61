/**
 * The diagrams of a document that leaves this machine. It may be a stranger's: while one is drawn nobody is asked for the
 * pictures in it, and those that never come to an end hold up the document for a moment only.
 */
import type { DiagramType } from '../types'
import type { Vorna } from '../vorna'
import { renderDiagram } from './render'

/** Milliseconds for all that come to nothing. */
const PATIENCE = 15_000
/** The others have theirs, however busy the machine is, but nobody waits longer than this for all together. */
const MOST = 60_000

export class ExportDrawings {
  #patience = PATIENCE
  readonly #end = performance.now() + MOST

  constructor(private readonly vorna: Vorna | undefined) {}

  /** Puts the drawing into the element, which belongs to a page that is not shown. Rejects like `renderDiagram`. */
  async draw(type: DiagramType, code: string, target: HTMLElement): Promise<void> {
    const start = performance.now()
    if (this.#patience <= 0 || start > this.#end) throw new Error('The diagrams before this one took too long.')
    const { plantumlServer, sequenceTheme } = this.vorna?.options ?? {}
    const themes = { mermaidTheme: 'default', vegaTheme: 'latimes', sequenceTheme }
    try {
      await renderDiagram({ type, code, target, plantumlServer, ...themes, leavesMachine: true })
    } catch (error) {
      this.#patience -= performance.now() - start
      throw error
    }
  }
}
