import { build, type Plugin } from 'vite'

/**
 * `import source from './page.ts?script'` gives the module, bundled with what it imports, as the text
 * of one script. The desktop layer needs it for code that runs in a page before the page's own.
 */
export function inlineScript(): Plugin {
  const suffix = '?script'
  return {
    name: 'inline-script',
    enforce: 'pre',
    async resolveId(id, importer) {
      if (!id.endsWith(suffix)) return null
      const resolved = await this.resolve(id.slice(0, -suffix.length), importer, { skipSelf: true })
      return resolved ? `${resolved.id}${suffix}` : null
    },
    async load(id) {
      if (!id.endsWith(suffix)) return null
      const entry = id.slice(0, -suffix.length)
      this.addWatchFile(entry)
      const result = await build({
        configFile: false,
        logLevel: 'error',
        build: {
          write: false,
          minify: false,
          target: 'chrome130',
          rolldownOptions: { input: entry, output: { format: 'iife', entryFileNames: 'script.js' } },
        },
      })
      const output = (Array.isArray(result) ? result[0] : result) as { output?: Array<{ type: string; code?: string }> }
      const code = output.output?.find((part) => part.type === 'chunk')?.code
      if (code === undefined) this.error(`no script came out of ${entry}`)
      return `export default ${JSON.stringify(code)}`
    },
  }
}
