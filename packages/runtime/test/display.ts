/** A screen of the test's own, with a window manager, for what only visible windows show. */
import { type ChildProcess, spawn } from 'node:child_process'
import { once } from 'node:events'
import { findProgram } from '../src/programs'

export const hasVirtualDisplay = findProgram('Xvfb') !== null && findProgram('openbox') !== null
if (!hasVirtualDisplay) console.warn('Skipped: visible windows need the programs Xvfb and openbox.')

/** Sets DISPLAY for this test file once windows are managed there; gives what ends the screen. */
export async function startDisplay(): Promise<() => Promise<void>> {
  const screen = spawn('Xvfb', ['-displayfd', '3', '-screen', '0', '1280x800x24', '-nolisten', 'tcp'], {
    stdio: ['ignore', 'ignore', 'ignore', 'pipe'],
  })
  const [number] = (await once(screen.stdio[3]!, 'data')) as [Buffer]
  process.env.DISPLAY = `:${number.toString().trim()}`
  const manager = spawn('openbox', ['--startup', 'echo ready'], { stdio: ['ignore', 'pipe', 'ignore'] })
  await once(manager.stdout, 'data')
  const end = async (child: ChildProcess) => {
    const ended = once(child, 'exit')
    child.kill()
    await ended
  }
  return async () => {
    await end(manager)
    await end(screen)
  }
}
