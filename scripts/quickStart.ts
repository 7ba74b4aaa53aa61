import type { Plugin, Rolldown } from 'vite'

/**
 * The page names the parts that its first document needs. The browser reads them all at once and runs them behind the
 * entry, before it draws anything: a frame in between would only hold the document up. And a window shows the colour
 * it was opened with until its page has drawn itself in the right ones.
 */
export function quickStart(modules: string[]): Plugin {
  return {
    name: 'quick-start',
    transformIndexHtml: {
      order: 'post',
      handler(html, { bundle = {} }) {
        const chunks = Object.values(bundle).filter((file): file is Rolldown.OutputChunk => file.type === 'chunk')
        const needed = new Set<string>()
        const ends: string[] = []
        const need = (chunk: Rolldown.OutputChunk | undefined): void => {
          if (!chunk || chunk.isEntry || needed.has(chunk.fileName)) return
          needed.add(chunk.fileName)
          for (const name of chunk.imports) need(chunks.find(({ fileName }) => fileName === name))
        }
        for (const end of modules) {
          const chunk = chunks.find(({ moduleIds }) => moduleIds.some((id) => id.endsWith(end)))
          if (!chunk) throw new Error(`No part of the pages holds ${end}.`)
          need(chunk)
          ends.push(chunk.fileName)
        }
        return {
          html: html.replace('<script type="module"', '<script type="module" blocking="render"'),
          tags: [...needed].map((file) => {
            const [src, isEnd] = [`./${file}`, ends.includes(file)]
            return isEnd
              ? {
                  tag: 'script',
                  injectTo: 'head',
                  attrs: { type: 'module', blocking: 'render', crossorigin: true, src },
                }
              : { tag: 'link', injectTo: 'head', attrs: { rel: 'modulepreload', crossorigin: true, href: src } }
          }),
        }
      },
    },
  }
}
