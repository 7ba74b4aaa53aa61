/** What the page and the worker that draws a chart tell each other. */

export interface IChartRequest {
  /** As the document holds it. */
  source: string
  theme: string | undefined
  /** Of charts that fill their place, in pixels. */
  width: number
}

/** The data of each address that the worker asked for; null when they could not be had. */
export type ChartData = Record<string, string | null>

export type ChartAnswer =
  | { t: 'ready' }
  | { t: 'needs'; addresses: string[] }
  | { t: 'drawn'; markup: string }
  | { t: 'failed'; message: string }
