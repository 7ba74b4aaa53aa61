/** A TypeScript module bundled into one self-contained script: source text that another page can run. */
declare module '*?script' {
  const source: string
  export default source
}

/** Optional: compiled where the application is installed. */
declare module 'ced' {
  /** The name of the encoding that the bytes are most likely written in. */
  export default function detect(bytes: Buffer): string
}
