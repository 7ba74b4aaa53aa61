import vue from '@vitejs/plugin-vue'
import { playwright } from '@vitest/browser-playwright'
import { defineConfig } from 'vitest/config'
import { inlineScript } from './scripts/inlineScript'
import { themeSheets } from './scripts/themeSheets'

/** Set by `npm test`; a bare `vitest` takes Debian's. */
const executablePath = process.env.FOLIVANE_BROWSER ?? '/usr/bin/chromium'

/** Tests wait for what they mean, however long it takes. */
const PATIENCE = {
  testTimeout: 120_000,
  hookTimeout: 120_000,
  expect: { poll: { timeout: 40_000 } },
}

export default defineConfig({
  test: {
    browser: { connectTimeout: 600_000 },
    projects: [
      {
        plugins: [inlineScript(), themeSheets()],
        test: {
          name: 'node',
          environment: 'node',
          include: ['packages/*/src/**/*.test.ts', 'packages/*/test/**/*.test.ts'],
          exclude: ['**/*.browser.test.ts', '**/node_modules/**', '**/dist/**'],
          ...PATIENCE,
        },
      },
      {
        plugins: [vue(), inlineScript(), themeSheets()],
        // Only workers import them, where nobody looks before the tests run; found then, they would reload the page.
        optimizeDeps: { include: ['vega', 'vega-interpreter', 'vega-lite', 'vega-themes'] },
        test: {
          name: 'browser',
          include: ['packages/*/src/**/*.browser.test.ts', 'packages/*/test/**/*.browser.test.ts'],
          exclude: ['**/node_modules/**', '**/dist/**'],
          ...PATIENCE,
          browser: {
            enabled: true,
            headless: true,
            screenshotFailures: false,
            provider: playwright({ launchOptions: { executablePath } }),
            instances: [{ browser: 'chromium' }],
          },
        },
      },
      {
        test: {
          name: 'application',
          environment: 'node',
          include: ['test/e2e/**/*.test.ts'],
          ...PATIENCE,
          // Whole windows, the system's clipboard and its focus are not ours alone.
          retry: 1,
          fileParallelism: false,
        },
      },
    ],
  },
})
