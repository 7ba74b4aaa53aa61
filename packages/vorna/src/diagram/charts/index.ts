import type { ChartAnswer, ChartData, IChartRequest } from './messages'

/** Milliseconds in which a chart is drawn. Its data, which a slow server may send, do not count. */
const PATIENCE = 3000
/** For what draws it to arrive, on a machine that has much to do. */
const START_PATIENCE = 20_000
const DATA_PATIENCE = 10_000

/** The drawing of a chart as markup. Rejects with what is wrong. */
export function drawChart(request: IChartRequest): Promise<string> {
  const worker = new Worker(new URL('./worker.ts', import.meta.url), { type: 'module' })
  let timer: ReturnType<typeof setTimeout> | undefined
  const drawn = new Promise<string>((resolve, reject) => {
    const allow = (duration: number) => {
      clearTimeout(timer)
      timer = setTimeout(() => reject(new Error('The chart takes too long to be drawn.')), duration)
    }
    const give = (message: IChartRequest | ChartData) => {
      allow(PATIENCE)
      worker.postMessage(message)
    }
    allow(START_PATIENCE)
    worker.addEventListener('error', ({ message }) => reject(new Error(message || 'The chart cannot be drawn.')))
    worker.addEventListener('message', ({ data: answer }: MessageEvent<ChartAnswer>) => {
      if (answer.t === 'ready') give(request)
      else if (answer.t === 'drawn') resolve(answer.markup)
      else if (answer.t === 'failed') reject(new Error(answer.message))
      else {
        clearTimeout(timer)
        loadData(answer.addresses).then(give, reject)
      }
    })
  })
  return drawn.finally(() => {
    clearTimeout(timer)
    worker.terminate()
  })
}

/** As any page of the web reads them: only what is public, and without anything that tells who asks. */
async function loadData(addresses: string[]): Promise<ChartData> {
  const load = async (address: string): Promise<[string, string | null]> => {
    if (!/^https?:\/\//i.test(address)) return [address, null]
    const options = { credentials: 'omit', referrerPolicy: 'no-referrer' } as const
    try {
      const response = await fetch(address, { ...options, signal: AbortSignal.timeout(DATA_PATIENCE) })
      return [address, response.ok ? await response.text() : null]
    } catch {
      return [address, null]
    }
  }
  return Object.fromEntries(await Promise.all(addresses.map(load)))
}
