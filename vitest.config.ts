import vue from '@vitejs/plugin-vue'
import { playwright } from '@vitest/browser-playwright'
import { defineConfig } from 'vitest/config'
import { inlineScript } from './scripts/inlineScript'
import { themeSheets } from './scripts/themeSheets'

/** Set by `npm test`; a bare `vitest` takes Debian's. */
const executablePath = process.env.FOLIVANE_BROWSER ?? '/usr/bin/chromium'

/** Undo steps, double clicks and held keys go by the clock: on a busy machine a test may miss a beat. */
const BUSY_RETRIES = 1

export default defineConfig({
  test: {
    projects: [
      {
        plugins: [inlineScript(), themeSheets()],
        test: {
          name: 'node',
          environment: 'node',
          include: ['packages/*/src/**/*.test.ts', 'packages/*/test/**/*.test.ts'],
          exclude: ['**/*.browser.test.ts', '**/node_modules/**', '**/dist/**'],
          testTimeout: 120_000,
        },
      },
      {
        plugins: [vue(), themeSheets()],
        test: {
          name: 'browser',
          include: ['packages/*/src/**/*.browser.test.ts', 'packages/*/test/**/*.browser.test.ts'],
          exclude: ['**/node_modules/**', '**/dist/**'],
          testTimeout: 120_000,
          retry: BUSY_RETRIES,
          expect: { poll: { timeout: 40_000 } },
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
          testTimeout: 120_000,
          hookTimeout: 120_000,
          retry: BUSY_RETRIES,
          fileParallelism: false,
        },
      },
    ],
  },
})
