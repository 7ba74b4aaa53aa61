export function registerUploaderHandlers(): void {
  throw new Error('Not there yet')
}
