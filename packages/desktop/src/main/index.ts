/**
 * The main process's entry: each step may rely on the ones before it. The browser takes the longest to start, so
 * only what must come before it is read before it.
 */
import { existsSync } from 'node:fs'
import { join } from 'node:path'
import { BrowserMissing } from 'runtime'
import bridgeScript from '../bridge/index.ts?script'
import { PRODUCT } from '../common/product'
import type { App } from './app'
import { firstWindow } from './app/firstWindow'
import { cli, write } from './cli'
import { isDevelopmentBuild, pageFolder, setupEnvironment, staticFolder } from './environment'
import { handleError, setRuntimeReady, setupExceptionHandler, toError } from './exceptionHandler'
import { t } from './i18n'
import { initializeLogger, log } from './logger'
import { runtime } from './runtime'
import { buildBootInfo } from './services/bootInfo'

type Launch = [argv: string[], cwd: string]

async function main(): Promise<void> {
  setupExceptionHandler()
  const args = cli()
  const paths = setupEnvironment(args)
  initializeLogger(paths)

  const { userDataPath } = paths
  const early: Launch[] = []
  let secondLaunch = (...launch: Launch): void => void early.push(launch)
  if (!isDevelopmentBuild() && !(await runtime.lock(userDataPath, (argv, cwd) => secondLaunch(argv, cwd)))) {
    write(t('error.otherInstanceDetected'))
    process.exit(0)
  }

  const icon = join(staticFolder, 'logo-96px.png')
  const browserStart = runtime.start({
    userData: userDataPath,
    appFolder: pageFolder,
    bridgeScript,
    boot: buildBootInfo(),
    appName: PRODUCT.displayName,
    icon: existsSync(icon) ? icon : undefined,
    firstWindow: firstWindow(userDataPath),
    headless: Boolean(process.env.FOLIVANE_HEADLESS),
    disableGpu: args['--disable-gpu'],
  })
  // Its failure is told below, after that of the application.
  browserStart.catch(() => {})

  const { App, registerDocumentHandlers, registerServices } = await import('./components')
  registerServices()
  registerDocumentHandlers()
  const app = await buildApplication(() => new App(paths, args), browserStart)

  await browserStart
  setRuntimeReady()
  if (process.env.FOLIVANE_TEST_SOCKET) {
    const { serveTests } = await import('./testing')
    await serveTests(process.env.FOLIVANE_TEST_SOCKET, app)
  }
  await app.ready()
  secondLaunch = (argv, cwd) => void app.secondLaunch(argv, cwd)
  for (const launch of early) secondLaunch(...launch)
  // The pages store what they hold before they go. A second signal ends the process at once.
  for (const signal of ['SIGINT', 'SIGTERM', 'SIGHUP'] as const) process.once(signal, () => app.end())
}

/** Nothing runs yet that a user could see, so there is only this message. */
async function startFailed(reason: unknown): Promise<never> {
  const error = toError(reason)
  if (error instanceof BrowserMissing) await runtime.dialog.errorBox(t('error.startupError'), error.message)
  else await handleError(t('error.unexpectedMainProcess'), error, 'main')
  process.exit(1)
}

/** Settings that break their schema are the user's to mend, so they get a hint. */
async function buildApplication(build: () => App, browserStart: Promise<void>): Promise<App> {
  try {
    return build()
  } catch (reason) {
    const error = toError(reason)
    const hint = error.message.includes('Config schema violation') ? t('error.configSchemaViolation') : ''
    log.error(t('error.initializationFailed', { hint }), error)
    // Its window has nothing to show.
    await browserStart.then(() => runtime.quit()).catch(() => {})
    if (!process.env.ORVELLA_EXIT_ON_ERROR && !process.env.ORVELLA_ERROR_INTERACTION)
      await runtime.dialog.errorBox(t('error.startupError'), `${hint}${error.message}\n\n${error.stack}`)
    process.exit(1)
  }
}

main().catch(startFailed)
