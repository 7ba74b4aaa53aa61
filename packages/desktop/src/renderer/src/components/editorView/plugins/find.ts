/** Find and replace in the rendered document. */
import { usePreferencesStore } from '../../../store/preferences'
import { answerFindBar } from '../../findBar/answerFindBar'
import { scrollElementIntoView } from '../scrolling'
import type { ViewPlugin } from '../view'

export const find: ViewPlugin = ({ vorna: engine, shown, menuState, suggestGuard: { refuseWhileSuggesting } }) => {
  const preferences = usePreferencesStore()
  const search = engine.editor.searchModule

  function reveal(): void {
    const active = search.matches[search.index]
    if (!active) return
    const page = engine.editor.scrollPage
    const { top, bottom } = engine.domNode.getBoundingClientRect()
    const match = () => engine.domNode.querySelector('.vn-highlight')
    // There is nothing to scroll past on the way to a far one, which may stand in a very long text that begins here.
    const y = (match() ?? active.block.domNode).getBoundingClientRect().top
    const isFar = y < 2 * top - bottom || y > 2 * bottom - top
    if (isFar) page?.jumpTo(active.block)
    scrollElementIntoView(engine, match(), isFar ? 0 : undefined)
  }

  const { follow, stop } = answerFindBar({
    search,
    isShown: () => !preferences.sourceCode || !shown.isCovered,
    reveal,
    // What the bar searches already stays until something else is selected.
    tellSelected: (isAsked) => {
      if (!isAsked || menuState.isBehind) menuState.push()
    },
    change: refuseWhileSuggesting,
  })
  engine.on('json-change', follow)
  return stop
}
