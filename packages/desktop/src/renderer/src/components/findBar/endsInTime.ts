const PATIENCE = 1000

/**
 * Whether a regular expression comes to an end on these texts. Some try more ways than there are seconds, and in the
 * page nothing could stop them: the window would hang for good.
 */
export function endsInTime(pattern: RegExp, texts: string[]): Promise<boolean> {
  const worker = new Worker(new URL('./patternWorker.ts', import.meta.url), { type: 'module' })
  worker.postMessage({ source: pattern.source, flags: pattern.flags, texts })
  return new Promise<boolean>((resolve) => {
    const timer = setTimeout(() => resolve(false), PATIENCE)
    worker.onmessage = () => {
      clearTimeout(timer)
      resolve(true)
    }
  }).finally(() => worker.terminate())
}
