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
