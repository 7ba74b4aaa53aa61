/*
 * A Vite build of the page goes to a temporary folder of its own, and a preview server hands it
 * out until the caller closes it.
 */
import { mkdtempSync, rmSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { fileURLToPath } from 'node:url'
import { build, preview } from 'vite'
import { inlineScript } from '../../../../scripts/inlineScript'

/** Builds the page in a folder and serves it. Several may run at once. */
export async function servePage(folder: URL): Promise<{ url: string; close(): Promise<void> }> {
  const root = fileURLToPath(folder)
  const outDir = mkdtempSync(join(tmpdir(), 'vorna-page-'))
  await build({
    root,
    logLevel: 'error',
    plugins: [inlineScript()],
    build: { outDir, emptyOutDir: true, target: 'chrome130' },
  })
  // Port 0 lets the system choose a free one, so the address is known only once the server
  // listens.
  const server = await preview({ root, logLevel: 'error', build: { outDir }, preview: { port: 0 } })
  const url = server.resolvedUrls?.local[0]
  if (!url) throw new Error(`The page in ${root} is not served.`)
  return {
    url,
    async close() {
      await server.close()
      // Only after the server has stopped, since it serves from this folder.
      rmSync(outDir, { recursive: true })
    },
  }
}
