/**
 * The charting library measures text on a canvas of the page, and looks for one as soon as it is loaded. A worker
 * has no page, so this stands in for it.
 */
const page = { createElement: () => new OffscreenCanvas(1, 1), querySelectorAll: () => [] }
Object.assign(globalThis, { document: page })
