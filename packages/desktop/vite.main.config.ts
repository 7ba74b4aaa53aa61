import { resolve } from 'node:path'
import { defineConfig, type Plugin } from 'vite'
import { inlineScript } from '../../scripts/inlineScript'

const root = import.meta.dirname

/** Left outside the bundle, and some of them missing where they could not be compiled. */
const external = ['ced', 'native-keymap', '@vscode/ripgrep', 'hunspell-asm', 'font-list']

/** The logger could send its lines over the web. Nobody asks it to, and what that needs would hold up each start. */
const localLogger: Plugin = {
  name: 'local-logger',
  load: (id) => (id.endsWith('electron-log/src/node/transports/remote.js') ? 'module.exports = () => () => {}' : null),
}

/**
 * The main process, native add-ons and shipped binaries left outside it. CommonJS, which Node reads a tenth of the
 * start faster than modules.
 */
export default defineConfig({
  root,
  plugins: [inlineScript(), localLogger],
  build: {
    ssr: true,
    outDir: resolve(root, 'dist/main'),
    emptyOutDir: true,
    target: 'node20',
    sourcemap: true,
    minify: false,
    rolldownOptions: {
      input: { index: 'src/main/index.ts', spelling: 'src/main/spelling/thread.ts' },
      external,
      // Modules find the application's folder from their own place.
      output: { format: 'cjs', entryFileNames: '[name].cjs', chunkFileNames: '[name].cjs' },
    },
  },
  ssr: { noExternal: true, external },
})
