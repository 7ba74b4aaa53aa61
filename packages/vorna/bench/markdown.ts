/**
 * What Markdown in and out costs, against the lexer on the same text in the same run. On its own:
 *   npx vite build --ssr packages/vorna/bench/markdown.ts --outDir <folder> && node <folder>/markdown.js
 */
import { pathToFileURL } from 'node:url'
import { Lexer, Marked } from 'marked'
import { MarkdownToState } from '../src/state/markdownToState'
import { ExportMarkdown } from '../src/state/stateToMarkdown'
import { generateText } from '../test/page/generateText'
import { StubEngine } from '../test/support/stubEngine'

export interface IMarkdownBenchRow {
  name: string
  ms: number
  /** To the step that the goal is measured by. */
  ratio: number
  /** The ratio should stay below. */
  goal: number
}

const SIZE = 1_000_000
const ROUNDS = 30
const WARM_UP = 5

/** Interleaved, so that a busy machine is unfair to all; the median of each. */
function measure<K extends string>(steps: Record<K, (round: number) => void>): Record<K, number> {
  const names = Object.keys(steps) as K[]
  const times = new Map(names.map((name) => [name, [] as number[]]))
  for (let round = 0; round < WARM_UP + ROUNDS; round++) {
    for (const name of names) {
      const start = performance.now()
      steps[name](round)
      if (round >= WARM_UP) times.get(name)?.push(performance.now() - start)
    }
  }
  const median = (name: K) => times.get(name)?.sort((a, b) => a - b)[ROUNDS >> 1] ?? Number.NaN
  return Object.fromEntries(names.map((name) => [name, median(name)])) as Record<K, number>
}

export async function run(): Promise<IMarkdownBenchRow[]> {
  const markdown = generateText(SIZE)
  const marked = new Marked()
  const reader = new MarkdownToState()
  const writer = new ExportMarkdown()
  const states = reader.generate(markdown)
  const { jsonState } = new StubEngine(markdown).editor
  const paragraphs = jsonState.state.flatMap(({ name }, index) => (name === 'paragraph' ? [index] : []))
  jsonState.authorsText.give(markdown, jsonState.state)
  jsonState.getText()

  const { lex, read, write, edit } = measure({
    lex: () => new Lexer({ ...marked.defaults }).blockTokens(markdown, []),
    read: () => reader.generate(markdown),
    write: () => writer.generate(states),
    edit: (round) => {
      const index = paragraphs[(round * 97) % paragraphs.length] ?? 0
      jsonState.editOperation([index, 'text'], [1, 'x'])
      jsonState.flush()
      jsonState.getText()
    },
  })
  return [
    { name: 'lexer alone, 1 MB', ms: lex, ratio: 1, goal: Number.POSITIVE_INFINITY },
    { name: 'reading it into the document state', ms: read, ratio: read / lex, goal: 2 },
    { name: 'writing it', ms: write, ratio: write / read, goal: 1 },
    { name: 'one edit and the whole text again', ms: edit, ratio: edit / write, goal: 0.1 },
  ]
}

const isStarted = process.argv[1] !== undefined && import.meta.url === pathToFileURL(process.argv[1]).href
if (isStarted) console.table(await run())
