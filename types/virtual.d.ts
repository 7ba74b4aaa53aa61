/** A TypeScript module bundled into one self-contained script: source text that another page can run. */
declare module '*?script' {
  const source: string
  export default source
}
