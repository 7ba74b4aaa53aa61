/*
 * Builds the page of this folder into dist/bench and serves the result on a free port until the
 * caller closes it.
 */
import { fileURLToPath } from 'node:url'
import { build, preview } from 'vite'
import { inlineScript } from '../../../../scripts/inlineScript'

/** Builds the page of the benchmarks and serves it. */
export async function servePage(): Promise<{ url: string; close(): Promise<void> }> {
  const root = fileURLToPath(new URL('.', import.meta.url))
  const outDir = fileURLToPath(new URL('../../dist/bench', import.meta.url))
  await build({
    root,
    logLevel: 'error',
    plugins: [inlineScript()],
    build: { outDir, emptyOutDir: true, target: 'chrome130' },
  })
  // Needs the same root and output folder as the build, since it only serves what lies there.
  const server = await preview({ root, logLevel: 'error', build: { outDir }, preview: { port: 0 } })
  const url = server.resolvedUrls?.local[0]
  if (!url) throw new Error('The page of the benchmark is not served.')
  return { url, close: () => server.close() }
}
