/** Works only once `Raphael` and `_` are globals of the page. */
declare module '@rokt33r/js-sequence-diagrams/dist/sequence-diagram-raphael.js' {
  const diagrams: {
    parse(source: string): { drawSVG(target: HTMLElement, options: { theme?: string }): void }
  }
  export default diagrams
}
