/**
 * Content ids tell a saved document from an unsaved one: equal texts of a tab have equal ids, so an
 * undo back to the text on disk is recognised whatever road led there. Line ends at the end of a text
 * do not count, because the editor's Markdown of one document can differ in them.
 */
import { holdData, type IHistorySnapshot } from 'vorna'
import type { TabHistory } from '../../../common/records'

const isLineEnd = (code: number): boolean => code === 10 || code === 13

function contentLength(content: string): number {
  let length = content.length
  while (length > 0 && isLineEnd(content.charCodeAt(length - 1))) length--
  return length
}

/**
 * FNV-1a over the text's UTF-16 units, 64 bits wide, kept in two halves of 32: the prime is 2^40 + 0x1b3.
 */
export function hashContent(content: string): bigint {
  let high = 0xcbf29ce4
  let low = 0x84222325
  const length = contentLength(content)
  for (let i = 0; i < length; i++) {
    low ^= content.charCodeAt(i)
    const first = (low & 0xffff) * 0x1b3
    const second = (low >>> 16) * 0x1b3 + (first >>> 16)
    high = Math.imul(high, 0x1b3) + (second >>> 16) + (low << 8)
    low = (second << 16) | (first & 0xffff)
  }
  return (BigInt(high >>> 0) << 32n) | BigInt(low >>> 0)
}

/** A picture in the text counts by its name, which no other one has. */
const hashOf = (content: string): bigint => hashContent(holdData(content))

/** Hashing a text of this length takes less than a millisecond. */
const SHORT_TEXT = 200_000

export class SyntheticHistory {
  private counter = 0
  private readonly idByContent = new Map<bigint, number>()
  private readonly knownLengths = new Set<number>()
  /** Hashed when first needed: opening a long document must not wait for it. */
  private baseline: string | null

  /** The baseline has the id 0. */
  constructor(baseline = '') {
    this.baseline = baseline
    this.knownLengths.add(contentLength(baseline))
  }

  private remember(content: string, id: number, hash = hashOf(content)): void {
    this.idByContent.set(hash, id)
    this.knownLengths.add(contentLength(content))
  }

  /**
   * A text that was seen before gets its first id again. A long text is neither hashed nor remembered
   * when no remembered one has its length, so that typing in a book costs nothing here: only texts that
   * were on disk must be recognised, and those go through `keep`.
   */
  idFor(content: string): number {
    if (content.length > SHORT_TEXT && !this.knownLengths.has(contentLength(content))) return ++this.counter
    return this.keep(content)
  }

  /** The id of a text that later ones must be recognised by, whatever its length. */
  keep(content: string): number {
    if (this.baseline !== null) {
      this.remember(this.baseline, 0)
      this.baseline = null
    }
    const hash = hashOf(content)
    const known = this.idByContent.get(hash)
    if (known !== undefined) return known
    this.counter += 1
    this.remember(content, this.counter, hash)
    return this.counter
  }

  build(content: string): TabHistory {
    return { stack: [{ id: this.idFor(content) }], index: 0, lastEditIndex: 0, lastInitIndex: -1 }
  }
}

const syntheticHistoryByTab = new Map<string, SyntheticHistory>()

/** The engine's undo history of each tab that is not shown, as the editor view last read it. */
export const engineHistoryByTab = new Map<string, IHistorySnapshot>()

/** The tab's tracker; a tab without one gets one with this baseline. */
export function getSyntheticHistory(tabId: string, baseline: string): SyntheticHistory {
  return syntheticHistoryByTab.get(tabId) ?? resetSyntheticHistory(tabId, baseline)
}

export function resetSyntheticHistory(tabId: string, baseline: string): SyntheticHistory {
  const tracker = new SyntheticHistory(baseline)
  syntheticHistoryByTab.set(tabId, tracker)
  return tracker
}

export function makeSyntheticHistory(tabId: string, content: string): TabHistory {
  return getSyntheticHistory(tabId, content).build(content)
}

/** For a tab that closed, and for one whose text changed without the engine: neither fits any more. */
export function forgetHistories(tabId: string): void {
  syntheticHistoryByTab.delete(tabId)
  engineHistoryByTab.delete(tabId)
}
