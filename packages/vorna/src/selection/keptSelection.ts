/** Where something belongs that takes its time to arrive, while the writer goes on. */
import { type as json } from 'ot-json1'
import type { Content } from '../block/base/content'
import type { IHistorySelection, IJsonChange, JSONPath } from '../types'
import type { Vorna } from '../vorna'
import { movedOffset, textAt } from './movedPlace'
import { comparePaths } from './pagePlaces'

interface IEnd {
  path: JSONPath
  offset: number
}

/** The selection of this moment. It moves along with the edits of its document until it is released. */
export class KeptSelection {
  #anchor: IEnd | null = null
  #focus: IEnd | null = null
  readonly #documentId: string | undefined

  constructor(private readonly vorna: Vorna) {
    vorna.editor.jsonState.flush()
    this.#documentId = vorna.options.documentId?.()
    const selection = vorna.getSelection()
    const endOf = ({ path, offset }: IHistorySelection['anchor']): IEnd => ({ path: [...path], offset })
    if (selection) [this.#anchor, this.#focus] = [endOf(selection.anchor), endOf(selection.focus)]
    vorna.on('json-change', this.#follow)
  }

  release() {
    this.vorna.off('json-change', this.#follow)
  }

  #follow = (change: IJsonChange) => {
    if (!this.#isShown) return
    const [start, end] = this.#ends
    const selected = textBetween(change.prevState, start, end)
    this.#anchor = moved(this.#anchor, change)
    this.#focus = moved(this.#focus, change)
    // What the writer has put in the place of selected words was never selected.
    if (selected && selected !== textBetween(change.state, ...this.#ends))
      this.#anchor = this.#focus = moved(start, change)
  }

  /** In the order in which they stand in the document. */
  get #ends(): readonly [IEnd | null, IEnd | null] {
    const [anchor, focus] = [this.#anchor, this.#focus]
    return anchor && focus && isBefore(focus, anchor) ? [focus, anchor] : [anchor, focus]
  }

  get #isShown(): boolean {
    return this.vorna.options.documentId?.() === this.#documentId
  }

  /** Until its document stands in the editor again. */
  async whenShown() {
    while (!this.#isShown) await new Promise<void>((resolve) => this.vorna.once('selection-change', () => resolve()))
  }

  #contentAt(end: IEnd | null): Content | null {
    const content = end && this.vorna.editor.scrollPage?.queryBlock([...end.path])
    return content?.isContent() ? content : null
  }

  /** Selects it; false when its text is gone. */
  select(): boolean {
    this.vorna.editor.jsonState.flush()
    const [anchor, focus] = [this.#anchor, this.#focus]
    const [anchorBlock, focusBlock] = [this.#contentAt(anchor), this.#contentAt(focus)]
    if (!anchor || !focus || !anchorBlock || !focusBlock) return false
    if (anchorBlock === focusBlock) {
      anchorBlock.setCursor(anchor.offset, focus.offset, true)
    } else {
      const { selection } = this.vorna.editor
      selection.setSelection({ ...anchor, block: anchorBlock }, { ...focus, block: focusBlock })
    }
    return true
  }

  /** Edits here, and leaves the writer where he is by now. */
  edit(run: () => void) {
    const { vorna } = this
    const caret = new KeptSelection(vorna)
    const hasMoved = !this.#isAt(caret)
    try {
      if (hasMoved) this.select()
      run()
      if (hasMoved) caret.select()
    } finally {
      caret.release()
    }
  }

  #isAt(other: KeptSelection): boolean {
    return isSame(this.#anchor, other.#anchor) && isSame(this.#focus, other.#focus)
  }
}

const isSame = (one: IEnd | null, other: IEnd | null) =>
  one?.offset === other?.offset && one?.path.join() === other?.path.join()

const isBefore = (one: IEnd, other: IEnd) => (comparePaths(one.path, other.path) || one.offset - other.offset) < 0

/** Of several texts, what is selected in the first one. */
function textBetween(state: IJsonChange['state'], start: IEnd | null, end: IEnd | null): string {
  if (!start || !end) return ''
  const text = textAt(state, start.path)
  return text.slice(start.offset, start.path.join() === end.path.join() ? end.offset : text.length)
}

function moved(end: IEnd | null, { op, prevState, state }: IJsonChange): IEnd | null {
  const path = end && op && json.transformPosition([...end.path], op)
  if (!end || !path) return end && op ? null : end
  return { path, offset: movedOffset(textAt(prevState, end.path), textAt(state, path), end.offset) }
}
