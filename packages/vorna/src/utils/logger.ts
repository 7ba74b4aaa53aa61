/** Faults that the engine gets over by itself. Nobody would hear of them but for the console of the page. */
export const namespace = (prefix: string) => ({
  error: (...details: unknown[]) => console.error(prefix, ...details),
  warn: (...details: unknown[]) => console.warn(prefix, ...details),
})
