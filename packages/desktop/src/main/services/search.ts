export function registerRipgrepHandlers(): void {
  throw new Error('Not there yet')
}
