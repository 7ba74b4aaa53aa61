/** An input method is composing. A text that changed under it would keep pieces of what it tried. */
let isComposing = false
let waiting: Array<() => void> = []
let ending: ReturnType<typeof setTimeout> | undefined
let isEscapeComposed = false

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
  for (const type of ['keydown', 'keyup'] as const) addEventListener(type, keepEscape, true)
}

/** The Escape that gives up a composition closes neither the dialog nor the bar in which one composes. */
function keepEscape(event: KeyboardEvent): void {
  if (event.code !== 'Escape') return
  // When it is released the composition has ended.
  if (event.type === 'keydown') isEscapeComposed = event.isComposing
  if (isEscapeComposed) event.stopPropagation()
}

/** At once, or when the composition has ended. */
export function afterComposition(task: () => void): void {
  if (isComposing) waiting.push(task)
  else task()
}
