/**
 * Draws one chart. A chart is a program of its author's, so it runs where it finds neither the window nor the network,
 * and where it can be ended.
 */
import './measure'
import { type Loader, parse, type Spec, View } from 'vega'
import { expressionInterpreter } from 'vega-interpreter'
import { compile, type TopLevelSpec } from 'vega-lite'
import * as themes from 'vega-themes'
import { findDataAddresses, findNamedAddresses } from './addresses'
import type { ChartAnswer, ChartData, IChartRequest } from './messages'

/** More than any page should hold. */
const MAX_LENGTH = 20_000_000

const tell = (answer: ChartAnswer) => postMessage(answer)

let resolveData = (_data: ChartData) => {}

addEventListener('message', ({ data }: MessageEvent<IChartRequest | ChartData>) => {
  if (!isRequest(data)) return resolveData(data)
  draw(data).then(
    (markup) => tell({ t: 'drawn', markup }),
    (error: unknown) => tell({ t: 'failed', message: error instanceof Error ? error.message : String(error) }),
  )
})
tell({ t: 'ready' })

function isRequest(data: IChartRequest | ChartData): data is IChartRequest {
  return typeof data.source === 'string'
}

async function draw({ source, theme, width }: IChartRequest): Promise<string> {
  const description: unknown = JSON.parse(source)
  if (typeof description !== 'object' || description === null) throw new Error('A chart is described by an object.')
  const known: unknown = Object.entries(themes).find(([name]) => name === theme)?.[1]
  const config = typeof known === 'object' && known !== null ? known : {}
  const isPlainVega = writtenInVega(description)
  const spec = isPlainVega ? (description as Spec) : compile(fitted(description, width), { config }).spec
  // Expressions are interpreted: compiled ones would be generated code.
  const runtime = parse(spec, isPlainVega ? config : {}, { ast: true })

  const addresses = findDataAddresses(spec)
  const loaded = addresses.length > 0 ? await ask(addresses) : {}
  const view = new View(runtime, {
    renderer: 'none',
    expr: expressionInterpreter,
    loader: createLoader(loaded, findNamedAddresses(description)),
  })
  await view.runAsync()
  const markup = await view.toSVG()
  if (markup.length > MAX_LENGTH) throw new Error('The chart is too large to be shown.')
  return markup
}

function ask(addresses: string[]): Promise<ChartData> {
  return new Promise((resolve) => {
    resolveData = resolve
    tell({ t: 'needs', addresses })
  })
}

const VEGA_LITE_KEYS = ['mark', 'encoding', 'layer', 'hconcat', 'vconcat', 'concat', 'facet', 'repeat']

/** The larger language that charts are translated to can be written, too. */
function writtenInVega(description: object): boolean {
  if ('$schema' in description) return /\/vega\/[^/]*$/.test(String(description.$schema))
  return !VEGA_LITE_KEYS.some((key) => key in description)
}

/** Outside a page nothing knows how wide it is. */
function fitted(description: object, width: number): TopLevelSpec {
  const isFilling = 'width' in description && description.width === 'container'
  const fit = { autosize: { type: 'fit-x', contains: 'padding' }, ...description, width }
  return (isFilling ? fit : description) as TopLevelSpec
}

/**
 * All data are there before the chart begins, and pictures and links lead only where its text says: an address that it
 * makes up could carry elsewhere what it has read.
 */
function createLoader(loaded: ChartData, named: ReadonlySet<string>): Loader {
  const load = async (address: string) => {
    const text = loaded[address]
    if (typeof text !== 'string') throw new Error(`No data could be loaded from ${address}`)
    return text
  }
  return {
    load,
    http: load,
    file: load,
    sanitize: async (address) => {
      if (!named.has(address)) throw new Error(`The text of the chart does not name ${address}`)
      return { href: address }
    },
  }
}
