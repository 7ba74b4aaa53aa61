/** Searches in the files of a folder, or for their names. The main process searches and streams what it finds. */
import type { SearchFileResult, SearchOptions, SearchRequest } from '../../../common/records'
import { ripgrep } from './bridge'

interface SearchCallbacks<Match> {
  didMatch?(match: Match): void
  /** How many files have been found so far; comes just before the newest of them. */
  didSearchPaths?(count: number): void
}
type FolderSearchOptions<Match> = SearchOptions & SearchCallbacks<Match>

/** Ends when the search has ended or was cancelled. What was under way still arrives after `cancel`. */
export interface RunningSearch extends Promise<void> {
  cancel(): void
}

interface Search<Match> extends Pick<SearchRequest, 'mode' | 'directories' | 'pattern'> {
  options?: FolderSearchOptions<Match>
}

let searchCount = 0

function startSearch<Match extends SearchFileResult | string>(search: Search<Match>): RunningSearch {
  const { mode, directories, pattern } = search
  const { didMatch, didSearchPaths, ...options } = search.options ?? {}
  const searchId = `rg-${Date.now()}-${++searchCount}`

  const ended = new Promise<void>((resolve, reject) => {
    /** A view that cannot take a result must not lose the others. */
    const guarded = (callback: () => void): void => {
      try {
        callback()
      } catch (error) {
        console.error('A search result could not be taken:', error)
      }
    }
    const ofThisSearch =
      <Message extends { searchId: string }>(handle: (message: Message) => void) =>
      (message: Message): void => {
        if (message.searchId === searchId) handle(message)
      }
    const settle = (end: () => void): void => {
      for (const stop of subscriptions) stop()
      end()
    }
    const subscriptions = [
      ripgrep.onMatch(ofThisSearch(({ payload }) => guarded(() => didMatch?.(payload as Match)))),
      ripgrep.onProgress(ofThisSearch(({ num }) => guarded(() => didSearchPaths?.(num)))),
      ripgrep.onDone(ofThisSearch(() => settle(resolve))),
      ripgrep.onCancelled(ofThisSearch(() => settle(resolve))),
      ripgrep.onError(ofThisSearch(({ error }) => settle(() => reject(new Error(error || 'Ripgrep search failed'))))),
    ]
    // The lists come from stores: only a plain copy can cross.
    const request: SearchRequest = JSON.parse(JSON.stringify({ searchId, mode, directories, pattern, options }))
    ripgrep.start(request).catch((error: unknown) => settle(() => reject(error)))
  })

  let isCancelled = false
  return Object.assign(ended, {
    cancel() {
      if (!isCancelled) ripgrep.cancel(searchId)
      isCancelled = true
    },
  })
}

/** Finds text in the files of a folder. */
export const searchText = (folder: string, pattern: string, options: FolderSearchOptions<SearchFileResult>) =>
  startSearch({ mode: 'text', directories: [folder], pattern, options })

/** Lists the files of a folder: which ones, the `inclusions` say. */
export const searchFiles = (folder: string, options: FolderSearchOptions<string>) =>
  startSearch({ mode: 'files', directories: [folder], pattern: '', options })
