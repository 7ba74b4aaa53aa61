interface ILogger {
  error(...details: unknown[]): void
  warn(...details: unknown[]): void
  log(...details: unknown[]): void
  info(...details: unknown[]): void
}

const silent = () => {}

/** The engine runs inside other people's pages and writes nothing to their console. */
export function namespace(_prefix: string): ILogger {
  return { error: silent, warn: silent, log: silent, info: silent }
}
