/** What the menus and the toolbar learn of the selection. */
import type { IEndpointBlockInfo, ISelectionChange, ITextSelectionChange, Vorna } from 'vorna'
import { useEditorStore } from '../../store/editor'
import type { SelectionEnd, StoreSelection } from '../../store/menuState'
import { useToolbarStore } from '../../store/toolbar'

/** Behind the typing: a menu is not opened sooner than that. */
const PUSH_DELAY = 50

/** What the stores call the blocks that hold source text. */
const CONTAINER_FUNCTION_TYPE: Readonly<Record<string, string>> = {
  'code-block': 'fencecode',
  frontmatter: 'frontmatter',
  table: 'table',
  'html-block': 'html',
  'math-block': 'multiplemath',
  diagram: 'diagram',
}

type Text = ITextSelectionChange['anchorBlock']

function endOf(path: readonly unknown[], offset: number, block: Text, info: IEndpointBlockInfo | null): SelectionEnd {
  return {
    key: path.join('/'),
    offset,
    type: info?.type,
    block: { text: block?.text ?? '', functionType: info?.functionType },
  }
}

/** An image or a rectangle of cells has neither text nor blocks around it. */
function adaptSelectionChange(change: ISelectionChange): Omit<StoreSelection, 'hasFrontMatter'> {
  if (!('anchorPath' in change)) {
    const nowhere = endOf([], 0, null, null)
    return { start: nowhere, end: nowhere, affiliation: [] }
  }
  const { anchor, anchorPath, anchorBlock, anchorBlockInfo, focus, focusPath, focusBlock, focusBlockInfo } = change
  return {
    start: endOf(anchorPath, anchor?.offset ?? 0, anchorBlock, anchorBlockInfo),
    end: endOf(focusPath, focus?.offset ?? 0, focusBlock, focusBlockInfo),
    affiliation: change.affiliation.map((entry) =>
      entry.type === 'pre' || entry.type === 'figure'
        ? { ...entry, functionType: CONTAINER_FUNCTION_TYPE[entry.blockName] }
        : entry,
    ),
  }
}

export class SelectionMenuState {
  #latest: ISelectionChange | null = null
  #timer: ReturnType<typeof setTimeout> | undefined

  constructor(private readonly engine: Vorna) {}

  follow(change: ISelectionChange): void {
    this.#latest = change
    this.#timer ??= setTimeout(() => this.push(), PUSH_DELAY)
  }

  /** The stores have not heard of the latest change yet. */
  get isBehind(): boolean {
    return this.#timer !== undefined
  }

  /** False when nothing has been selected yet. */
  push(): boolean {
    this.stop()
    const change = this.#latest
    if (!change) return false
    const editor = useEditorStore()
    const hasFrontMatter = this.engine.editor.scrollPage?.firstChild?.blockName === 'frontmatter'
    editor.SELECTION_CHANGE({ ...adaptSelectionChange(change), hasFrontMatter })
    editor.SELECTION_FORMATS('formats' in change ? change.formats : [])
    useToolbarStore().SET_ON_MARK(this.engine.hasCriticAtCursor())
    return true
  }

  stop(): void {
    clearTimeout(this.#timer)
    this.#timer = undefined
  }
}
