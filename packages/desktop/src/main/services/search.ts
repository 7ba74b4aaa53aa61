/** Runs ripgrep for the pages: text in the files of a folder, or the names of its files. */
import { type ChildProcessWithoutNullStreams, spawn } from 'node:child_process'
import { readFile } from 'node:fs/promises'
import { createRequire } from 'node:module'
import { dirname, join } from 'node:path'
import { once } from 'es-toolkit'
import { findProgram, type Win } from 'runtime'
import type { SearchFileResult, SearchRequest } from '../../common/records'
import { applicationFolder } from '../environment'
import { decodeText } from '../filesystem/charset'
import { handleMessage, onMessage, push } from '../ipc'
import { log } from '../logger'
import { findsOnlyUnicode, getSearchArguments, getUndecodedArguments } from './searchArguments'
import { readLines, readResults } from './searchOutput'

/** Asked here and not of its package, which has to be waited for. Where it has no program there may be one on the path. */
const shippedRipgrep = once((): string => {
  const name = process.platform === 'win32' ? 'rg.exe' : 'rg'
  try {
    const wrapper = createRequire(import.meta.url).resolve('@vscode/ripgrep')
    return createRequire(wrapper).resolve(`@vscode/ripgrep-${process.platform}-${process.arch}/bin/${name}`)
  } catch {
    return findProgram(name) ?? join(applicationFolder, name)
  }
})

/** Ids are unique within a page only. */
const activeSearches = new Map<Win, Map<string, Search>>()

export function registerRipgrepHandlers(): void {
  handleMessage('ov::rg::start', (win, request) => {
    startSearch(win, request)
    return true
  })
  onMessage('ov::rg::cancel', (win, searchId) => activeSearches.get(win)?.get(searchId)?.cancel())
}

function startSearch(win: Win, request: SearchRequest): void {
  const { searchId } = request
  let searches = activeSearches.get(win)
  if (!searches) {
    const ofPage = new Map<string, Search>()
    searches = ofPage
    activeSearches.set(win, ofPage)
    win.once('closed', () => {
      for (const search of ofPage.values()) search.cancel()
      activeSearches.delete(win)
    })
  }
  searches.get(searchId)?.cancel()
  const search = new Search(win, request, () => activeSearches.get(win)?.delete(searchId))
  searches.set(searchId, search)
  // What fails at once is told behind the answer to the page, as everything else is.
  setImmediate(() => search.start())
}

/** Sends each result as soon as it is there, and exactly one message at the end. */
class Search {
  private readonly children = new Set<ChildProcessWithoutNullStreams>()
  /** One for each folder that could not be searched; the others go on. */
  private readonly failures: string[] = []
  /** Files whose bytes say something else to ripgrep than the document that they are opened as. */
  private readonly undecoded = new Set<string>()
  private readonly reported = new Set<string>()
  private isDecoding = false
  private fileCount = 0
  private hasEnded = false

  constructor(
    private readonly win: Win,
    private readonly request: SearchRequest,
    private readonly ended: () => void,
  ) {}

  start(): void {
    if (this.hasEnded) return
    for (const folder of this.request.directories) {
      try {
        this.searchFolder(folder)
      } catch (error) {
        // No program takes an argument with a NUL in it.
        this.failures.push(error instanceof Error ? error.message : String(error))
      }
    }
    this.endWhenDone()
  }

  cancel(): void {
    this.end(() => push(this.win, 'ov::rg::cancelled', this.id))
  }

  private get id(): { searchId: string } {
    return { searchId: this.request.searchId }
  }

  private searchFolder(folder: string): void {
    const isForFiles = this.request.mode === 'files'
    const read = isForFiles
      ? (path: string) => this.report(path, path)
      : this.createReader((result) => this.report(result.filePath, result))
    this.run(getSearchArguments(this.request, folder), folder, read)
    if (isForFiles || !findsOnlyUnicode(this.request)) return
    this.run(getUndecodedArguments(this.request, folder), folder, (path) => this.decodeLater(path))
  }

  /** Calls back with each line of what ripgrep answers. */
  private run(args: string[], folder: string, handle: (line: string) => void, input = ''): void {
    const child = spawn(process.env.ORVELLA_RIPGREP_PATH || shippedRipgrep(), args, { cwd: folder, windowsHide: true })
    this.children.add(child)
    // Without an input it waits for nothing there, but would search it if it found one.
    child.stdin.on('error', () => {}).end(input)

    let complaint = ''
    child.stderr.setEncoding('utf8').on('data', (piece: string) => {
      complaint += piece
    })
    const read = readLines(handle)
    child.stdout.setEncoding('utf8').on('data', read)
    child.on('error', (error) => {
      // A program that never ran may not close either.
      if (!this.children.delete(child)) return
      this.failures.push(error.message)
      this.endWhenDone()
    })
    child.on('close', (code) => {
      if (!this.children.delete(child)) return
      // The last message may lack its line feed; half a path is none.
      if (this.request.mode !== 'files' && !this.hasEnded) read('\n')
      if ((code ?? 0) > 1 && !this.hasEnded) {
        if (this.request.mode === 'files') this.failures.push(complaint)
        else if (complaint) log.warn(`Ripgrep finished with errors (exit code ${code}): ${complaint}`)
      }
      this.endWhenDone()
    })
  }

  private decodeLater(path: string): void {
    if (!this.reported.has(path)) this.undecoded.add(path)
  }

  /** One after another, so that a folder of old files keeps neither the memory nor all processors. */
  private async searchNextDocument(): Promise<void> {
    const [path] = this.undecoded
    if (path === undefined) return
    this.undecoded.delete(path)
    this.isDecoding = true
    try {
      const text = decodeText(await readFile(path), true).text.replace(/\r\n?/g, '\n')
      const read = this.createReader((result) => this.report(path, { ...result, filePath: path }))
      if (!this.hasEnded) this.run(getSearchArguments(this.request, '-'), dirname(path), read, text)
    } catch (error) {
      log.warn(`Cannot search "${path}":`, error)
    }
    this.isDecoding = false
    this.endWhenDone()
  }

  private createReader(report: (result: SearchFileResult) => void): (line: string) => void {
    const read = readResults(report, (path) => this.decodeLater(path))
    return (line) => {
      try {
        read(line)
      } catch (error) {
        log.warn('Failed to parse ripgrep output line:', line, error)
      }
    }
  }

  private report(path: string, payload: SearchFileResult | string): void {
    if (this.hasEnded || this.reported.has(path)) return
    this.reported.add(path)
    this.undecoded.delete(path)
    this.fileCount++
    push(this.win, 'ov::rg::progress', { ...this.id, num: this.fileCount })
    push(this.win, 'ov::rg::match', { ...this.id, payload })
    if (this.fileCount > (this.request.options?.maxFileCount ?? Number.POSITIVE_INFINITY)) this.cancel()
  }

  /** It has failed when no folder could be searched. */
  private endWhenDone(): void {
    if (this.children.size > 0 || this.isDecoding || this.hasEnded) return
    if (this.undecoded.size > 0) {
      this.searchNextDocument()
      return
    }
    const [error] = this.failures
    const hasFailed = error !== undefined && this.failures.length === this.request.directories.length
    this.end(() => {
      if (hasFailed) push(this.win, 'ov::rg::error', { ...this.id, error })
      else push(this.win, 'ov::rg::done', this.id)
    })
  }

  private end(tell: () => void): void {
    if (this.hasEnded) return
    this.hasEnded = true
    for (const child of this.children) child.kill()
    this.ended()
    tell()
  }
}
