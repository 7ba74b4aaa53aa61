/** The state of the document in words, as an attribute of its column for style sheets to show. */
import type { Vorna } from 'vorna'
import { watch } from 'vue'
import { locale, t } from '../../../i18n'
import { useEditorStore } from '../../../store/editor'
import type { ViewPlugin } from '../view'

const REFRESH_INTERVAL = 30_000

/** Each unit is rounded from the one before, halves upward: 59.5 minutes are an hour. */
export function relativeEdited(from: number, now: number): string {
  const ago = (count: number, unit: 'minute' | 'hour' | 'day') =>
    new Intl.RelativeTimeFormat(locale.value).format(-count, unit)
  const seconds = Math.round(Math.max(0, now - from) / 1000)
  if (seconds < 60) return t('statusBar.justNow')
  const minutes = Math.round(seconds / 60)
  if (minutes < 60) return ago(minutes, 'minute')
  const hours = Math.round(minutes / 60)
  if (hours < 24) return ago(hours, 'hour')
  return ago(Math.round(hours / 24), 'day')
}

class DocumentMeta {
  lastEditedAt = Date.now()
  readonly #timer = setInterval(() => this.refresh(), REFRESH_INTERVAL)

  constructor(private readonly engine: Vorna) {}

  refresh(): void {
    const tab = useEditorStore().currentFile
    const column = this.engine.domNode.querySelector<HTMLElement>('.vn-container')
    if (!column) return
    const when = relativeEdited(this.lastEditedAt, Date.now())
    const text = tab ? t(tab.isSaved ? 'statusBar.saved' : 'statusBar.draft', { when }) : ''
    if (column.dataset.docMeta !== text) column.dataset.docMeta = text
  }

  edited(): void {
    this.lastEditedAt = Date.now()
    this.refresh()
  }

  stop(): void {
    clearInterval(this.#timer)
  }
}

export const documentMeta: ViewPlugin = ({ vorna }) => {
  const meta = new DocumentMeta(vorna)
  vorna.on('json-change', () => meta.edited())
  watch(
    () => useEditorStore().currentFile,
    () => meta.edited(),
    { flush: 'post' },
  )
  watch(locale, () => meta.refresh())
  return () => meta.stop()
}
