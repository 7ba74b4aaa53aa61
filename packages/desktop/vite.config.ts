import { resolve } from 'node:path'
import vue from '@vitejs/plugin-vue'
import { defineConfig, type Plugin } from 'vite'
import { packageStyles } from '../../scripts/packageStyles'
import { themeSheets } from '../../scripts/themeSheets'

const root = import.meta.dirname

/** A window shows the colour it was opened with until its page has drawn itself in the right ones. */
const drawAtOnce: Plugin = {
  name: 'draw-at-once',
  transformIndexHtml: {
    order: 'post',
    handler: (html) => html.replace('<script type="module"', '<script type="module" blocking="render"'),
  },
}

/** The pages: served from disk, so every address is relative. */
export default defineConfig({
  root: resolve(root, 'src/renderer'),
  base: './',
  plugins: [vue(), themeSheets(), drawAtOnce],
  css: { postcss: packageStyles },
  build: {
    outDir: resolve(root, 'dist/renderer'),
    emptyOutDir: true,
    target: 'chrome130',
    modulePreload: false,
    // Fonts stay files, so that only those are read that are shown.
    assetsInlineLimit: (file) => (file.endsWith('.woff2') ? false : undefined),
    chunkSizeWarningLimit: 4000,
    rolldownOptions: {
      onLog(level, log, handle) {
        // It reads files when it is run as a program, which never happens here.
        if (!/"(?:fs|path)" .*js-sequence-diagrams/.test(log.message)) handle(level, log)
      },
    },
  },
})
