import { build, type Plugin } from 'vite'

/**
 * `import source from './page.ts?script'` gives the module, bundled with what it imports, as the text
 * of one script. The desktop layer needs it for code that runs in a page before the page's own.
 *
 * `./page.ts?script-url` gives the address of a file with that text, for code that is large and seldom needed.
 */
export function inlineScript(): Plugin {
  const suffix = /\?script(-url)?$/
  let isBuild = false
  return {
    name: 'inline-script',
    enforce: 'pre',
    configResolved({ command }) {
      isBuild = command === 'build'
    },
    async resolveId(id, importer) {
      const [kind] = suffix.exec(id) ?? []
      if (kind === undefined) return null
      const resolved = await this.resolve(id.slice(0, -kind.length), importer, { skipSelf: true })
      return resolved ? `${resolved.id}${kind}` : null
    },
    async load(id) {
      const [kind, isFile] = suffix.exec(id) ?? []
      if (kind === undefined) return null
      const entry = id.slice(0, -kind.length)
      this.addWatchFile(entry)
      const result = await build({
        configFile: false,
        logLevel: 'error',
        build: {
          write: false,
          minify: Boolean(isFile),
          target: 'chrome130',
          rolldownOptions: { input: entry, output: { format: 'iife', entryFileNames: 'script.js' } },
        },
      })
      const output = (Array.isArray(result) ? result[0] : result) as { output?: Array<{ type: string; code?: string }> }
      const code = output.output?.find((part) => part.type === 'chunk')?.code
      if (code === undefined) this.error(`no script came out of ${entry}`)
      if (!isFile) return `export default ${JSON.stringify(code)}`
      if (!isBuild) return `export default URL.createObjectURL(new Blob([${JSON.stringify(code)}]))`
      const file = this.emitFile({ type: 'asset', name: 'script.js', source: code })
      return `export default import.meta.ROLLUP_FILE_URL_${file}`
    },
  }
}
