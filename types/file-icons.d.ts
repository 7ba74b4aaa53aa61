declare module 'file-icons-js' {
  /** Null for a type without an icon. */
  export function getClassWithColor(name: string): string | null
}
