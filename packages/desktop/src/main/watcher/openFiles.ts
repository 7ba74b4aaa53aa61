import type { Win } from 'runtime'
import type { FileStamp } from '../filesystem/fileStamp'
import { OpenFile } from './openFile'

const byWindow = new WeakMap<Win, OpenFiles>()

/** Nothing for a window without documents. */
export const openFilesOf = (win: Win): OpenFiles | undefined => byWindow.get(win)

/** The files that the tabs of a window come from, in the order in which they were opened. */
export class OpenFiles {
  private files: OpenFile[] = []

  constructor(private readonly win: Win) {
    byWindow.set(win, this)
  }

  get paths(): string[] {
    return this.files.map(({ pathname }) => pathname)
  }

  /** For a moment two tabs can have the same one. */
  add(pathname: string, known?: FileStamp): OpenFile {
    const file = new OpenFile(this.win, pathname, known)
    this.files.push(file)
    return file
  }

  /** Also under the name that it had until just now. */
  find(pathname: string): OpenFile | undefined {
    return this.files.find((file) => file.pathname === pathname) ?? this.files.find((file) => file.wasAt(pathname))
  }

  /** The window has written the file, which another tab of it may have open, too. */
  saved(pathname: string, stamp: FileStamp): void {
    for (const file of this.files) if (file.pathname === pathname) file.saved(stamp)
  }

  /** With a stamp, its text was written there. */
  moved(from: string, to: string, stamp?: FileStamp): void {
    const file = this.files.find(({ pathname }) => pathname === from)
    if (file) file.moved(to, stamp)
    else if (!this.paths.includes(to)) this.add(to, stamp)
  }

  expectReturn(pathname: string): void {
    for (const file of this.files) if (file.pathname === pathname) file.expectReturn()
  }

  remove(pathname: string): void {
    const at = this.files.findIndex((file) => file.pathname === pathname)
    if (at >= 0) this.files.splice(at, 1)[0]?.close()
  }

  close(): void {
    for (const file of this.files.splice(0)) file.close()
  }
}
