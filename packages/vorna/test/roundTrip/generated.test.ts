import { expect, test } from 'vitest'
import type { IBlockState } from '../../src/types'
import { random } from '../support/random'
import { GFM, read, settled, settledHtml, WHOLE_DIALECT, write } from './compare'
import { choices, randomMarkdown, randomStates } from './generate'

/** Runs every seed and reports the shortest document that fails, which is the easiest to read. */
function shortestFailure(seeds: number, fails: (seed: number) => string | null): string | null {
  let shortest: string | null = null
  for (let seed = 1; seed <= seeds; seed++) {
    const failure = fails(seed)
    if (failure !== null && (shortest === null || failure.length < shortest.length)) shortest = failure
  }
  return shortest
}

const isSame = (a: unknown, b: unknown) => JSON.stringify(a) === JSON.stringify(b)

/** Whether a document is the same after a save, and the same still after the next one. */
function comesBack(markdown: string): boolean {
  const states = read(markdown, WHOLE_DIALECT)
  const readBack = read(write(states), WHOLE_DIALECT)
  return isSame(settled(readBack), settled(states)) && isSame(read(write(readBack), WHOLE_DIALECT), readBack)
}

test('generated documents read back as the same blocks', () => {
  const failure = shortestFailure(4000, (seed) => {
    const markdown = randomMarkdown(choices(random(seed)))
    return comesBack(markdown) ? null : markdown
  })
  expect(failure).toBeNull()
})

test('so does a task, whatever is put behind its box', () => {
  const failure = shortestFailure(1000, (seed) => {
    const content = randomMarkdown(choices(random(seed)))
      .trim()
      .replaceAll('\n', '\n  ')
    const markdown = `- [ ] ${content}\n- [x] b\n`
    return comesBack(markdown) ? null : markdown
  })
  expect(failure).toBeNull()
})

test('another program renders generated documents as before', () => {
  const failure = shortestFailure(600, (seed) => {
    const markdown = randomMarkdown(choices(random(seed)), true)
    return settledHtml(write(read(markdown, GFM))) === settledHtml(markdown) ? null : markdown
  })
  expect(failure).toBeNull()
})

test.each([1, 3, 4, 'dfm', 'tab'])('edited states read back with a list indentation of %s', (listIndentation) => {
  const failure = shortestFailure(1500, (seed) => {
    const states = randomStates(choices(random(seed)))
    const written = write(states, { listIndentation })
    return isSame(contents(read(written, WHOLE_DIALECT)), contents(states)) ? null : written
  })
  expect(failure).toBeNull()
})

interface IContent {
  kind: string
  start?: number
  children?: IContent[]
}

/** What Markdown can hold of a state: no empty paragraphs, and no two lists of one kind in a row. */
function contents(states: readonly IBlockState[]): IContent[] {
  const result: IContent[] = []
  for (const state of states) {
    if ('children' in state) {
      const children = contents(state.children)
      const kind = kindOf(state)
      const before = result.at(-1)
      if (state.name.endsWith('-list') && before?.kind === kind) before.children?.push(...children)
      else result.push({ kind, start: state.name === 'order-list' ? state.meta.start : undefined, children })
    } else if (state.name === 'math-block') {
      // Dollar lines cannot hold one of their own.
      result.push({ kind: `math ${state.text.trim()}` })
    } else if (state.name !== 'paragraph' || state.text.trim()) {
      result.push({ kind: JSON.stringify(settled([state])) })
    }
  }
  return result
}

function kindOf(state: IBlockState): string {
  if (state.name === 'order-list') return `${state.name} ${state.meta.delimiter}`
  if (state.name === 'task-list-item') return `${state.name} ${state.meta.checked}`
  // An empty list right under a paragraph is written with "*" for "-".
  if (state.name === 'bullet-list' || state.name === 'task-list') return `${state.name} ${state.meta.marker === '+'}`
  return state.name
}
