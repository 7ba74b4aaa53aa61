import type { Plugin, Rolldown } from 'vite'

/**
 * The page names the parts that its first document needs, so that the browser reads them while the entry still
 * runs. And a window shows the colour it was opened with until its page has drawn itself in the right ones.
 */
export function quickStart(modules: string[]): Plugin {
  return {
    name: 'quick-start',
    transformIndexHtml: {
      order: 'post',
      handler(html, { bundle = {} }) {
        const chunks = Object.values(bundle).filter((file): file is Rolldown.OutputChunk => file.type === 'chunk')
        const needed = new Set<string>()
        const need = (chunk: Rolldown.OutputChunk | undefined): void => {
          if (!chunk || chunk.isEntry || needed.has(chunk.fileName)) return
          needed.add(chunk.fileName)
          for (const name of chunk.imports) need(chunks.find(({ fileName }) => fileName === name))
        }
        for (const end of modules) {
          const chunk = chunks.find(({ moduleIds }) => moduleIds.some((id) => id.endsWith(end)))
          if (!chunk) throw new Error(`No part of the pages holds ${end}.`)
          need(chunk)
        }
        return {
          html: html.replace('<script type="module"', '<script type="module" blocking="render"'),
          tags: [...needed].map((file) => ({
            tag: 'link',
            injectTo: 'head',
            attrs: { rel: 'modulepreload', href: `./${file}` },
          })),
        }
      },
    },
  }
}
