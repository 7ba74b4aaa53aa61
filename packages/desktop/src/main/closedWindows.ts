import type { Win } from 'runtime'
import type { BufferedState, BufferedTabState } from '../common/records'

/**
 * The unsaved texts of windows that have closed while the application goes on. Their states wait for the next start,
 * but whoever opens such a file before gets its text, and the next window the notes without a file.
 */
export class ClosedWindows {
  private readonly texts = new Map<BufferedTabState, { id: string; receiver?: Win }>()

  /** `remove` takes a tab out of a stored state. */
  constructor(private readonly remove: (id: string, tabId: string) => void) {}

  add(id: string, { tabs }: BufferedState): void {
    for (const tab of tabs) if (!tab.isSaved) this.texts.set(tab, { id })
  }

  give(receiver: Win, isWanted: (tab: BufferedTabState) => boolean): BufferedTabState[] {
    const given = [...this.texts].filter(([tab, text]) => !text.receiver && isWanted(tab))
    for (const [, text] of given) text.receiver = receiver
    return given.map(([tab]) => tab)
  }

  /** What a window got stays stored in the old place until its own state holds it. */
  stored(win: Win, { tabs }: BufferedState): void {
    for (const [text, { id, receiver }] of this.texts) {
      const isIn = ({ pathname, markdown }: BufferedTabState) =>
        text.pathname ? pathname === text.pathname : markdown.includes(text.markdown)
      if (receiver !== win || !tabs.some(isIn)) continue
      this.texts.delete(text)
      this.remove(id, text.id)
    }
  }
}
