/** Walks through one document after the other; `run.ts` presses the keys. */
import { Vorna } from '../../src'
import { DEFAULT_OPTIONS } from '../../src/state/history'
import '../../src/style/index.css'
import type { IPoint } from '../support/mouse'
import { compareWithField } from '../support/plainField'
import { walk } from '../support/walk'

export interface IWalkPage {
  /** What went wrong, or nothing. */
  walk(markdown: string, seed: number, steps: number, isField: boolean): Promise<string>
}

declare global {
  interface Window {
    walks: IWalkPage
    pressKey(key: string): Promise<void>
    clickAt(count: number, from: IPoint, to: IPoint): Promise<void>
  }
}

/** Steps are undone one by one, whenever they were taken. */
DEFAULT_OPTIONS.delay = 3_600_000

// A page that nobody looks at draws no frames.
const { port1, port2 } = new MessageChannel()
/**
 * Holds each callback under its number until its message arrives. Taking an entry out is all that
 * cancelling needs: the message still comes, finds nothing and calls nothing.
 */
const waiting = new Map<number, FrameRequestCallback>()
let asked = 0
port1.onmessage = ({ data }: MessageEvent<number>) => {
  const callback = waiting.get(data)
  waiting.delete(data)
  callback?.(performance.now())
}
// The message arrives as a task of its own, so the callback runs after the caller has its number,
// as with a real frame. Numbers start at 1, which keeps 0 free for "none asked".
window.requestAnimationFrame = (callback) => {
  waiting.set(++asked, callback)
  port2.postMessage(asked)
  return asked
}
window.cancelAnimationFrame = (frame) => void waiting.delete(frame)
const nextFrame = () => new Promise<void>((resolve) => requestAnimationFrame(() => resolve()))

/** The engine has got over them, as if nothing had happened. */
const faults: string[] = []
console.error = (...details) => faults.push(details.join(' '))

window.walks = {
  async walk(markdown, seed, steps, isField) {
    const host = document.createElement('div')
    host.style.cssText = 'height: 500px; width: 700px; display: grid;'
    const element = document.createElement('div')
    host.append(element)
    document.body.replaceChildren(host)
    const vorna = new Vorna(element, { markdown, footnote: true })
    vorna.init()
    // An empty key presses nothing and only lets a frame pass.
    const press = async (key: string) => {
      if (key) await window.pressKey(key)
      await nextFrame()
    }
    const click = async (count: number, from: IPoint, to: IPoint) => {
      await window.clickAt(count, from, to)
      await nextFrame()
    }
    try {
      if (isField) return (await compareWithField(vorna, seed, steps, { press, click })).join('\n')
      await walk(vorna, seed, steps, press)
      return faults.join('\n')
    } catch (error) {
      // A plain `Error` is told by its message alone; another kind, such as a `TypeError`, brings
      // its stack along.
      return error instanceof Error ? `${error.message}\n${error.name === 'Error' ? '' : error.stack}` : `${error}`
    } finally {
      // The page goes on to the next document, which must not inherit these. The answer was joined
      // before this runs, so emptying the array in place does not change it.
      faults.length = 0
      vorna.destroy()
    }
  },
}
