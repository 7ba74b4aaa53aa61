declare module 'file-icons-js' {
  interface Icon {
    /** Its classes: with a number, one of its two colours among them. */
    getClass(colour?: 0 | 1): string
  }
  export const db: { matchLanguage(name: string): Icon | undefined }
}
