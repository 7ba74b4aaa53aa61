/**
 * A file that was just thrown away, renamed or moved is what the next undo means: whoever wants it back must not lose
 * the last words of the open document.
 */
import { bus } from '../bus'

let isFileLast = false

export const wasFileLast = (): boolean => isFileLast
/** Something else has been done since. */
export const forgetFile = (): void => {
  isFileLast = false
}

export const noteFileAction = (): void => {
  isFileLast = true
}

export function followFileActions(): void {
  bus.on('project:renamed', noteFileAction)
  const goOn = (event: Event) => {
    // A modifier can begin the keys of a command, which do not arrive here themselves.
    if (!(event instanceof KeyboardEvent && /^(?:Control|Meta|Shift|Alt)$/.test(event.key))) forgetFile()
  }
  for (const type of ['keydown', 'pointerdown']) addEventListener(type, goOn, true)
}
