declare module 'commonmark-spec' {
  export const tests: ReadonlyArray<{ markdown: string; html: string; section: string; number: number }>
}

declare module 'file-icons-js' {
  /** Null for a type without an icon. */
  export function getClassWithColor(name: string): string | null
  interface Icon {
    /** Its classes: with a number, one of its two colours among them. */
    getClass(colour?: 0 | 1): string
  }
  export const db: { matchLanguage(name: string): Icon | undefined }
}

/** Works only once `Raphael` and `_` are globals of the page. */
declare module '@rokt33r/js-sequence-diagrams/dist/sequence-diagram-raphael.js' {
  const diagrams: {
    parse(source: string): { drawSVG(target: HTMLElement, options: { theme?: string }): void }
  }
  export default diagrams
}

/** Optional: compiled where the application is installed. */
declare module 'ced' {
  /** The name of the encoding that the bytes are most likely written in. */
  export default function detect(bytes: Buffer): string
}

/** Optional: compiled where the application is installed. */
declare module 'native-keymap' {
  interface KeyCharacters {
    value?: string
    withShift?: string
    withAltGr?: string
    withShiftAltGr?: string
  }
  /** Both are empty where no layout can be read. */
  export function getKeyMap(): Record<string, KeyCharacters>
  export function getCurrentKeyboardLayout(): Record<string, unknown> | null
  export function onDidChangeKeyboardLayout(callback: () => void): void
}
