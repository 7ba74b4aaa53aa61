/** An input method is composing. A text that changed under it would keep pieces of what it tried. */
let isComposing = false
let waiting: Array<() => void> = []
let ending: ReturnType<typeof setTimeout> | undefined

function end(): void {
  isComposing = false
  const tasks = waiting
  waiting = []
  for (const task of tasks) task()
}

/** Called once in a window. */
export function followCompositions(): void {
  addEventListener(
    'compositionstart',
    () => {
      // In some scripts the next syllable begins in the moment in which the last one ends.
      clearTimeout(ending)
      isComposing = true
    },
    true,
  )
  // The editor takes the composed text first.
  addEventListener(
    'compositionend',
    () => {
      ending = setTimeout(end)
    },
    true,
  )
  // A field that went while one composed in it never told of the end.
  addEventListener('keydown', (event) => isComposing && !event.isComposing && end(), true)
}

/** At once, or when the composition has ended. */
export function afterComposition(task: () => void): void {
  if (isComposing) waiting.push(task)
  else task()
}
