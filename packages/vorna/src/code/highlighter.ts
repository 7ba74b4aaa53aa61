/**
 * The syntax highlighter and its grammars. They arrive with the first code that is shown, each grammar in a
 * file of its own: a page of plain prose loads none of them.
 */
export type Highlighter = typeof import('prismjs')

let loading: Promise<Highlighter> | null = null
let loaded: Highlighter | null = null

/** Null until somebody has loaded it. */
export const highlighter = (): Highlighter | null => loaded

export function loadHighlighter(): Promise<Highlighter> {
  loading ??= importHighlighter().catch((error: unknown) => {
    loading = null
    throw error
  })
  return loading
}

async function importHighlighter(): Promise<Highlighter> {
  // Grammar files register with this global. Without the setting it would colour the whole page by itself.
  const publish = (prism: unknown) => Reflect.set(globalThis, 'Prism', prism)
  publish({ manual: true })
  const { default: instance } = await import('prismjs')
  publish(instance)
  loaded = instance
  return instance
}
