import { resolve } from 'node:path'
import vue from '@vitejs/plugin-vue'
import { defineConfig } from 'vite'
import { packageStyles } from '../../scripts/packageStyles'
import { themeSheets } from '../../scripts/themeSheets'

const root = import.meta.dirname

/** The pages: served from disk, so every address is relative. */
export default defineConfig({
  root: resolve(root, 'src/renderer'),
  base: './',
  plugins: [vue(), themeSheets()],
  css: { postcss: packageStyles },
  build: {
    outDir: resolve(root, 'dist/renderer'),
    emptyOutDir: true,
    target: 'chrome130',
    modulePreload: false,
    chunkSizeWarningLimit: 4000,
  },
})
