/** About how high a drawing will be, told from its source: the text below it stands there before it is drawn. */
import type { DiagramType } from '../types'

/** Pixels that mermaid gives a box and the space between two, along the arrows and across them. */
const BOX = { height: 54, width: 90, gap: 50 }
/** A question stands on its corner. */
const QUESTION = 45
const EDGE = 34
/** Of longer ones the first lines tell enough. */
const MOST_LINKS = 500

const count = (code: string, pattern: RegExp) => code.match(pattern)?.length ?? 0

/** How many boxes stand behind each other, and most beside each other. */
function spread(code: string): { depth: number; breadth: number } {
  const ranks = new Map<string, number>()
  const plain = code.replace(/\[[^\]\n]*\]+|\{[^}\n]*\}+|\([^)\n]*\)+|\|[^|\n]*\||"[^"\n]*"/g, '')
  for (const line of plain.split(/[\n;]/).slice(1, MOST_LINKS)) {
    const steps = line.split(/\s*<?(?:-{2,}|={2,}|-\.+-?)[>ox-]*\s*/)
    if (steps.length < 2) continue
    let above: string[] = []
    for (const step of steps) {
      const boxes = step.split('&').map((name) => name.trim())
      const rank = Math.max(-1, ...above.map((name) => ranks.get(name) ?? 0)) + 1
      // An arrow back to what stands above moves nothing.
      for (const name of boxes) if (name && !ranks.has(name)) ranks.set(name, rank)
      above = boxes
    }
  }
  const beside = new Map<number, number>()
  for (const rank of ranks.values()) beside.set(rank, (beside.get(rank) ?? 0) + 1)
  return { depth: Math.max(1, beside.size), breadth: Math.max(1, ...beside.values()) }
}

const inRow = (boxes: number, size: number) => boxes * size + (boxes - 1) * BOX.gap

function flowchart(code: string, width: number): number {
  const { depth, breadth } = spread(code)
  const question = code.includes('{') ? QUESTION : 0
  const isAcross = /^\s*\w+\s+(?:LR|RL)\b/.test(code)
  const [rows, columns] = isAcross ? [breadth, depth] : [depth, breadth]
  return (inRow(rows, BOX.height) + question) * Math.min(1, width / inRow(columns, BOX.width))
}

const MERMAID: ReadonlyArray<[start: RegExp, height: (code: string, width: number) => number]> = [
  [/^\s*(?:graph|flowchart)\b/, flowchart],
  [
    /^\s*sequenceDiagram\b/,
    (code) => 165 + 48 * count(code, /^\s*[^\s%][^\n]*?--?(?:>>?|x|\))/gm) + 64 * count(code, /^\s*note\b/gim),
  ],
  [/^\s*gantt\b/, (code) => 82 + 24 * count(code, /^(?!\s*(?:title|dateFormat|axisFormat|section)\b)[^\n:]+:/gm)],
  [/^\s*stateDiagram/, (code) => 78 + 90 * spread(code).depth],
  [/^\s*erDiagram\b/, (code) => 184 * count(code, /--|\.\./g) + 84],
  [/^\s*gitGraph\b/, () => 160],
  [/^\s*(?:pie|journey)\b/, () => 430],
]

const HEIGHTS: Record<DiagramType, (code: string, width: number) => number> = {
  mermaid: (code, width) => MERMAID.find(([start]) => start.test(code))?.[1](code, width) ?? 300,
  flowchart: (code) => 66 * count(code, /=>/g) + 70 * count(code, /=>\s*condition/g),
  sequence: (code) => 105 + 45 * count(code, /^\s*(?:note\b|[^\n]*?->)/gim),
  'vega-lite': (code) => Number(/"height"\s*:\s*(\d+)/.exec(code)?.[1] ?? 300) + 50,
  plantuml: (code) => 60 + 30 * count(code, /\n/g),
}

export const likelyHeight = (type: DiagramType, code: string, width: number): number =>
  Math.round(Math.min(Math.max(HEIGHTS[type](code, width) + EDGE, 50), 2000))
