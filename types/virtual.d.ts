/** A TypeScript module bundled into one self-contained script: source text that another page can run. */
declare module '*?script' {
  const source: string
  export default source
}

/** The address of such a script. */
declare module '*?script-url' {
  const address: string
  export default address
}

/** The text of every shipped theme by its id. */
declare module 'virtual:themes' {
  export const themeGetters: Readonly<Record<string, () => string | Promise<string>>>
  /** What the theme without a text of its own needs for all text to be readable. */
  export const lightLegible: string
}

/** The same module a second time, for those who load it late: the text needs only its names, and at once. */
declare module 'gemoji?catalogue' {
  export * from 'gemoji'
}
