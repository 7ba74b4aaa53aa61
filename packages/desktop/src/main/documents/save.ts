export function registerSaveHandlers(): void {
  throw new Error('Not there yet')
}
