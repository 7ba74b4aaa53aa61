/** What the find bar asks of the rendered document. */
import type { Vorna } from 'vorna'
import { useEditorStore } from '../../../store/editor'
import { listenToBus } from '../../busListeners'
import { scrollElementIntoView } from '../scrolling'
import type { ViewPlugin } from '../view'

export const find: ViewPlugin = ({ vorna: engine, menuState, suggestGuard: { refuseWhileSuggesting } }) => {
  const editor = useEditorStore()

  /** The tab keeps the places, not the live blocks. */
  function keep({ index, value, matches }: ReturnType<Vorna['search']>): void {
    editor.SEARCH({ index, value, matches: matches.map(({ start, end, match }) => ({ start, end, match })) })
  }
  function show(found: ReturnType<Vorna['search']>): void {
    keep(found)
    const active = found.matches[found.index]
    if (!active) return
    const page = engine.editor.scrollPage
    const { top, bottom } = engine.domNode.getBoundingClientRect()
    const y = active.block.domNode.getBoundingClientRect().top
    // There is nothing to scroll past on the way to a far one.
    const isFar = y < 2 * top - bottom || y > 2 * bottom - top
    if (isFar) page?.jumpTo(active.block)
    scrollElementIntoView(engine, engine.domNode.querySelector('.vn-highlight'), isFar ? 0 : undefined)
  }

  return listenToBus({
    // The bar comes later and asks for what is selected now.
    find: () => menuState.push(),
    replace: () => menuState.push(),
    searchValue: ({ value, opt }) => show(engine.search(value, opt)),
    'find-action': (action) => show(engine.find(action)),
    replaceValue: ({ value, opt }) => refuseWhileSuggesting(() => keep(engine.replace(value, opt))),
  })
}
