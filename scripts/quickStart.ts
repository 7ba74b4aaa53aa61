import type { Plugin, Rolldown } from 'vite'

/**
 * The page names the view that its first document needs. The browser reads all its parts at once and runs them behind
 * the entry, before it draws anything: a frame in between would only hold the document up. And a window shows the
 * colour it was opened with until its page has drawn itself in the right ones.
 */
export function quickStart(view: string): Plugin {
  return {
    name: 'quick-start',
    transformIndexHtml: {
      order: 'post',
      handler(html, { bundle = {} }) {
        const chunks = Object.values(bundle).filter((file): file is Rolldown.OutputChunk => file.type === 'chunk')
        const parts = new Set<string>()
        const need = (chunk: Rolldown.OutputChunk | undefined): void => {
          if (!chunk || chunk.isEntry || parts.has(chunk.fileName)) return
          parts.add(chunk.fileName)
          for (const name of chunk.imports) need(chunks.find(({ fileName }) => fileName === name))
        }
        const first = chunks.find(({ moduleIds }) => moduleIds.some((id) => id.endsWith(view)))
        if (!first) throw new Error(`No part of the pages holds ${view}.`)
        need(first)
        parts.delete(first.fileName)
        return {
          html: html.replace('<script type="module"', '<script type="module" blocking="render"'),
          tags: [
            {
              tag: 'script',
              injectTo: 'head',
              attrs: { type: 'module', blocking: 'render', crossorigin: true, src: `./${first.fileName}` },
            },
            ...[...parts].map((file) => ({
              tag: 'link',
              injectTo: 'head' as const,
              attrs: { rel: 'modulepreload', crossorigin: true, href: `./${file}` },
            })),
          ],
        }
      },
    },
  }
}
