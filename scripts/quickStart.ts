import type { Plugin, Rolldown } from 'vite'

/** Everything that is there once this module is: itself, and whatever it imports at once. */
function addNeeds(modules: Set<string>, id: string, graph: Pick<Rolldown.PluginContext, 'getModuleInfo'>): void {
  if (modules.has(id)) return
  modules.add(id)
  for (const needed of graph.getModuleInfo(id)?.importedIds ?? []) addNeeds(modules, needed, graph)
}

/**
 * The page names the view that its first document needs. The browser reads all its parts at once and runs them behind
 * the entry, before it draws anything: a frame in between would only hold the document up. And a window shows the
 * colour it was opened with until its page has drawn itself in the right ones.
 *
 * Each file more takes time. So what the view has in common with later ones is one file, where the bundler would make
 * one for each set of views.
 */
export function quickStart(view: string): Plugin {
  const ofEntry = new Set<string>()
  const ofView = new Set<string>()
  const groups: Rolldown.CodeSplittingGroup[] = [
    { name: 'entry', test: (id) => ofEntry.has(id), includeDependenciesRecursively: false },
    { name: 'shared', test: (id) => ofView.has(id), minShareCount: 2, includeDependenciesRecursively: false },
  ]
  return {
    name: 'quick-start',
    config: () => ({ build: { rolldownOptions: { output: { codeSplitting: { groups } } } } }),
    buildEnd() {
      for (const id of this.getModuleIds()) {
        if (this.getModuleInfo(id)?.isEntry) addNeeds(ofEntry, id, this)
        if (id.endsWith(view)) addNeeds(ofView, id, this)
      }
    },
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
