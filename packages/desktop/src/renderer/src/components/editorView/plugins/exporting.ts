/** Exports and prints the document. What builds the pages is loaded with the first of them. */
import { listenToBus } from '../../busListeners'
import type { ExportRoad } from '../export'
import type { ViewPlugin } from '../view'

export const exporting: ViewPlugin = (view) => {
  let road: Promise<ExportRoad> | undefined
  const stop = listenToBus({
    async export(options) {
      road ??= import('../export').then(({ ExportRoad }) => new ExportRoad(view))
      await (await road).handleExport(options)
    },
    'print-service-clearup': () => road?.then((started) => started.handlePrintServiceClearup()),
  })
  return () => {
    stop()
    road?.then((started) => started.handlePrintServiceClearup())
  }
}
