/** What a window shows of a message box, which is modal to it and the same on every system. */
import type { BoxAnswer, BoxOptions } from '../types'
import { controls, element, icon, type Surface } from './surface'

const ICONS: Record<BoxOptions['type'], string> = {
  info: 'M12 3a9 9 0 1 0 0 18 9 9 0 0 0 0-18zM12 11v5M12 8v.01',
  question: 'M12 3a9 9 0 1 0 0 18 9 9 0 0 0 0-18zM9.5 9.5a2.5 2.5 0 1 1 3.6 2.2c-.7.4-1.1.9-1.1 1.8M12 16.5v.01',
  warning: 'M12 4L2.8 19.5h18.4zM12 10v4.5M12 17v.01',
  error: 'M12 3a9 9 0 1 0 0 18 9 9 0 0 0 0-18zM9 9l6 6M15 9l-6 6',
}

const isWindows = /^Win/.test(navigator.platform)

/** Milliseconds after which a click is meant for a warning, and not for what stood in its place. */
const READING_TAKES = 500

interface BoxUse {
  answer(answer: BoxAnswer): void
  /** Given when the box fills a window of its own: the size that it needs. */
  resize?(width: number, height: number): void
}

export function showBox(surface: Surface, o: BoxOptions, use: BoxUse): void {
  const cancelId = o.cancelId ?? o.buttons.length - 1
  const defaultId = o.defaultId ?? 0
  const finish = (response: number) => {
    dialog.close()
    dialog.remove()
    use.answer({ response })
  }
  const buttons = o.buttons.map((name, at) => {
    const button = element('button', { type: 'button', class: at === defaultId ? 'default' : '' }, name)
    button.addEventListener('click', (event) => {
      // The second half of a double click on a link must not accept what the first one asked for.
      const isTooEarly =
        o.type === 'warning' && at !== cancelId && event.detail > 0 && event.timeStamp - shown < READING_TAKES
      if (event.isTrusted && !isTooEarly) finish(at)
    })
    return button
  })
  const text = element('div', { class: 'text' }, element('p', { class: 'message', id: 'message' }, o.message))
  if (o.detail) text.append(element('p', { class: 'detail', id: 'detail' }, o.detail))
  const content = element('div', { class: 'content' }, icon(`sign ${o.type}`, ICONS[o.type], 24), text)
  // The first button is the main one: it stands at the end of the row, except where people look first.
  const row = element('div', { class: 'buttons' }, ...(isWindows ? buttons : buttons.toReversed()))
  const dialog = element('dialog', { class: 'box surface', 'aria-labelledby': o.title ? 'title' : 'message' })
  // A window of its own has the title in its frame.
  if (o.title && !use.resize) dialog.append(element('h1', { id: 'title' }, o.title))
  dialog.append(controls(content, row))
  dialog.addEventListener('cancel', (event) => {
    event.preventDefault()
    finish(cancelId)
  })
  dialog.addEventListener('keydown', (event) => {
    const by = { ArrowLeft: -1, ArrowRight: 1 }[event.key]
    const focused = [...row.children].indexOf(surface.root.activeElement ?? row)
    if (!by || focused === -1) return
    ;(row.children[(focused + by + o.buttons.length) % o.buttons.length] as HTMLElement).focus()
  })
  surface.root.append(dialog)
  dialog.showModal()
  const shown = performance.now()
  const first = buttons[defaultId]
  // A screen reader says the question with the first button, and once.
  first?.setAttribute('aria-describedby', 'title message detail')
  first?.addEventListener('blur', () => first.removeAttribute('aria-describedby'), { once: true })
  first?.focus()
  if (!use.resize) return
  dialog.classList.add('measured')
  const { width, height } = dialog.getBoundingClientRect()
  dialog.classList.replace('measured', 'alone')
  use.resize(Math.ceil(width), Math.ceil(height))
}
