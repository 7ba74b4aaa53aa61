import { resolve } from 'node:path'
import { defineConfig } from 'vite'
import { inlineScript } from '../../scripts/inlineScript'

const root = import.meta.dirname

/** Left outside the bundle, and some of them missing where they could not be compiled. */
const external = ['ced', 'native-keymap', '@vscode/ripgrep', 'hunspell-asm', 'font-list']

/** The main process: one Node module, native add-ons and shipped binaries left outside it. */
export default defineConfig({
  root,
  plugins: [inlineScript()],
  build: {
    ssr: 'src/main/index.ts',
    outDir: resolve(root, 'dist/main'),
    emptyOutDir: true,
    target: 'node20',
    sourcemap: true,
    minify: false,
    // Modules find the application's folder from their own place.
    rolldownOptions: { external, output: { chunkFileNames: '[name].js' } },
  },
  ssr: { noExternal: true, external },
})
