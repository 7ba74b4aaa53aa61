import { resolve } from 'node:path'
import vue from '@vitejs/plugin-vue'
import { defineConfig } from 'vite'
import { inlineScript } from '../../scripts/inlineScript'
import { packageStyles } from '../../scripts/packageStyles'
import { quickStart } from '../../scripts/quickStart'
import { themeSheets } from '../../scripts/themeSheets'

const root = import.meta.dirname

/** The pages: served from disk, so every address is relative. */
export default defineConfig({
  root: resolve(root, 'src/renderer'),
  base: './',
  plugins: [vue(), inlineScript(), themeSheets(), quickStart('components/mainWindowRoot.vue')],
  css: { postcss: packageStyles },
  build: {
    outDir: resolve(root, 'dist/renderer'),
    emptyOutDir: true,
    target: 'chrome130',
    modulePreload: false,
    // Fonts stay files, so that only those are read that are shown.
    assetsInlineLimit: (file) => (/\.woff2?$/.test(file) ? false : undefined),
    chunkSizeWarningLimit: 4000,
    rolldownOptions: {
      onLog(level, log, handle) {
        // It reads files when it is run as a program, which never happens here.
        if (!/"(?:fs|path)" .*js-sequence-diagrams/.test(log.message)) handle(level, log)
      },
    },
  },
})
