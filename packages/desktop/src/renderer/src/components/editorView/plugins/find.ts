/** What the find bar asks of the rendered document. */

import { debounce } from 'es-toolkit'
import type { Vorna } from 'vorna'
import { type BusEvents, bus } from '../../../bus'
import { useEditorStore } from '../../../store/editor'
import { listenToBus } from '../../busListeners'
import { scrollElementIntoView } from '../scrolling'
import type { ViewPlugin } from '../view'

export const find: ViewPlugin = ({ vorna: engine, menuState, suggestGuard: { refuseWhileSuggesting } }) => {
  const editor = useEditorStore()
  const { searchModule } = engine.editor

  /** The tab keeps the places, not the live blocks. */
  function tell({ index, value, matches }: ReturnType<Vorna['search']>): void {
    editor.SEARCH({ index, value, matches: matches.map(({ start, end, match }) => ({ start, end, match })) })
  }

  function show(search: ReturnType<Vorna['search']>): void {
    tell(search)
    const { index, matches } = search
    const active = matches[index]
    if (!active) return
    const page = engine.editor.scrollPage
    const { top, bottom } = engine.domNode.getBoundingClientRect()
    const shown = () => engine.domNode.querySelector('.vn-highlight')
    // There is nothing to scroll past on the way to a far one, which may stand in a very long text that begins here.
    const y = (shown() ?? active.block.domNode).getBoundingClientRect().top
    const isFar = y < 2 * top - bottom || y > 2 * bottom - top
    if (isFar) page?.jumpTo(active.block)
    scrollElementIntoView(engine, shown(), isFar ? 0 : undefined)
  }

  /** A pattern reads the document before anything is done with it. What is asked for meanwhile waits. */
  let queue: Promise<void> | null = null
  let isSearching = false
  let searches = 0
  /** The matches are those of an earlier query. */
  let isRefused = false

  function inTurn(isPattern: boolean | undefined, step: () => void | Promise<void>): void {
    if (!isPattern && !queue) return void step()
    const turn = (queue ?? Promise.resolve())
      .then(step)
      .catch((error: unknown) => console.error('The search has failed:', error))
      .finally(() => {
        if (queue === turn) queue = null
      })
    queue = turn
  }

  function refuse(pattern: string): void {
    isRefused = true
    bus.emit('search-takes-too-long', pattern)
  }

  /** What the bar asks for, while it is open. */
  let asked: BusEvents['searchValue'] | null = null

  /** Somebody writes on beside the open bar, or the file has changed: the matches follow, and the window stays. */
  const searchAgain = debounce(() => {
    const { value, opt } = asked ?? { value: '', opt: {} }
    if (!value || isRefused) return
    const own = searches
    inTurn(opt.isRegexp, async () => {
      const isRead = !opt.isRegexp || (await searchModule.read(value, opt))
      if (own !== searches) return
      // Another document was put in the place of the one that was searched.
      const isForgotten = searchModule.value !== value
      if (isRead) tell(isForgotten ? engine.search(value, { ...opt, selectHighlight: false }) : searchModule.renew())
      else refuse(value)
    })
  }, 300)
  const follow = () => {
    if (asked) searchAgain()
  }
  engine.on('json-change', follow)

  /** The bar asks for what is selected now. What it searches already stays until something else is selected. */
  const tellSelected = () => {
    if (!asked || menuState.isBehind) menuState.push()
  }

  const stopListening = listenToBus({
    'file-changed': follow,
    find: tellSelected,
    replace: tellSelected,
    findNext: tellSelected,
    findPrev: tellSelected,
    searchValue: ({ value, opt }) => {
      searches += 1
      asked = value ? { value, opt } : null
      searchAgain.cancel()
      const own = searches
      // Nobody waits for the answer to what was typed before.
      if (isSearching) searchModule.stopReading()
      inTurn(opt.isRegexp, async () => {
        if (own !== searches) return
        isSearching = true
        const isRead = !opt.isRegexp || (await searchModule.read(value, opt))
        isSearching = false
        if (own !== searches) return
        isRefused = !isRead
        if (isRead) show(engine.search(value, opt))
        else refuse(value)
      })
    },
    'find-action': (action) =>
      inTurn(searchModule.options.isRegexp, async () => {
        const { value, options } = searchModule
        if (options.isRegexp && !(await searchModule.read(value, options))) refuse(value)
        else show(engine.find(action))
      }),
    replaceValue: ({ value, opt }) =>
      refuseWhileSuggesting(() =>
        inTurn(opt.isRegexp, async () => {
          if (isRefused) return
          if (opt.isRegexp && !(await searchModule.read(searchModule.value, opt, value))) refuse(searchModule.value)
          else {
            show(engine.replace(value, opt))
            bus.emit('search-left-hidden', searchModule.leftHidden)
          }
        }),
      ),
  })
  return () => {
    stopListening()
    searchAgain.cancel()
  }
}
