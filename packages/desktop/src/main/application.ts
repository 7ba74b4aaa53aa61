import type { App } from './app'

/** The running application, for whatever a command, a menu or a page asks of it later. */
export let app: App

export function setApplication(running: App): void {
  app = running
}
