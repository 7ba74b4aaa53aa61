/** What the find bar asks of a text, whether that is the rendered document or its plain text. */
import { debounce } from 'es-toolkit'
import type { IReplaceOptions, ISearchOptions } from 'vorna'
import { type BusEvents, bus } from '../../bus'
import { useEditorStore } from '../../store/editor'
import { listenToBus } from '../busListeners'

/** Each step answers with the search as it stands then. */
export interface Searchable {
  readonly value: string
  readonly options: Readonly<ISearchOptions>
  readonly matches: ReadonlyArray<{ start: number; end: number; match: string }>
  /** Of the active match. */
  readonly index: number
  /** How many matches the last replacement has left alone, since nobody sees them. */
  readonly leftHidden: number
  /** Before a pattern that somebody has typed is used. False when it takes too long. */
  read(value: string, options: IReplaceOptions, replacement?: string): Promise<boolean>
  stopReading(): void
  search(value: string, options: Partial<ISearchOptions>): Searchable
  /** Finds again when the text has changed since. */
  renew(): Searchable
  find(action: string): Searchable
  replace(replacement: string, options: IReplaceOptions): Searchable
}

interface SearchedText {
  search: Searchable
  /** Whether this text is the one that people see. */
  isShown(): boolean
  /** Brings the active match into view. */
  reveal(): void
  /** Tells the store what is selected, for the bar that opens; it may be open already and ask for something. */
  tellSelected(isAsked: boolean): void
  /** Runs what changes the text, if that is allowed now. */
  change(act: () => void): void
}

export function answerFindBar({ search, isShown, reveal, tellSelected, change }: SearchedText) {
  const editor = useEditorStore()

  /** The tab keeps the places, not the live blocks. */
  function tell({ index, value, matches }: Searchable): void {
    editor.SEARCH({ index, value, matches: matches.map(({ start, end, match }) => ({ start, end, match })) })
  }

  function show(found: Searchable): void {
    tell(found)
    if (found.matches[found.index]) reveal()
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
      const isRead = !opt.isRegexp || (await search.read(value, opt))
      if (own !== searches) return
      // Another document was put in the place of the one that was searched.
      const isForgotten = search.value !== value
      if (isRead) tell(isForgotten ? search.search(value, { ...opt, selectHighlight: false }) : search.renew())
      else refuse(value)
    })
  }, 300)
  const follow = () => {
    if (asked && isShown()) searchAgain()
  }

  const onOpening = () => {
    if (isShown()) tellSelected(asked !== null)
  }

  const stopListening = listenToBus({
    'file-changed': follow,
    find: onOpening,
    replace: onOpening,
    findNext: onOpening,
    findPrev: onOpening,
    searchValue: ({ value, opt }) => {
      // The bar that closes may have searched a text that is covered by now.
      if (value && !isShown()) return
      searches += 1
      asked = value ? { value, opt } : null
      searchAgain.cancel()
      const own = searches
      // Nobody waits for the answer to what was typed before.
      if (isSearching) search.stopReading()
      inTurn(opt.isRegexp, async () => {
        if (own !== searches) return
        isSearching = true
        const isRead = !opt.isRegexp || (await search.read(value, opt))
        isSearching = false
        if (own !== searches) return
        isRefused = !isRead
        if (isRead) show(search.search(value, opt))
        else refuse(value)
      })
    },
    'find-action': (action) => {
      if (!isShown()) return
      inTurn(search.options.isRegexp, async () => {
        const { value, options } = search
        if (options.isRegexp && !(await search.read(value, options))) refuse(value)
        else show(search.find(action))
      })
    },
    replaceValue: ({ value, opt }) => {
      if (!isShown()) return
      change(() =>
        inTurn(opt.isRegexp, async () => {
          if (isRefused) return
          if (opt.isRegexp && !(await search.read(search.value, opt, value))) refuse(search.value)
          else {
            show(search.replace(value, opt))
            bus.emit('search-left-hidden', search.leftHidden)
          }
        }),
      )
    },
  })
  return {
    /** The text has changed. */
    follow,
    stop() {
      stopListening()
      searchAgain.cancel()
    },
  }
}
