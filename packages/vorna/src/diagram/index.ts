export { type IDiagramRequest, renderDiagram } from './render'
export { loadRenderer, rendererCache } from './renderers'
export { addViewBox, ensureViewBox } from './viewBox'
