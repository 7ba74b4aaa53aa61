import { dirname } from 'node:path'
import { cancelled, showBox, showNativeError } from './box'
import { hasDisplay } from './browsers.mjs'
import { askDrawn } from './chooser'
import { askNatively, type FileQuestion, findNativeDialogs } from './fileDialog'
import { folder } from './folders'
import { Gone } from './pipe'
import type { BoxAnswer, BoxOptions, Dialogs, DialogTexts, OpenOptions, SaveOptions, Win } from './types'
import { PageWindow } from './window'

export interface Alone {
  title: string
  width: number
  height: number
  /** The window that it belongs to and stands over. */
  over: PageWindow | null
}

/** What dialogs need of the runtime. */
interface Desk {
  isHeadless(): boolean
  /** A window that shows nothing but a dialog; its owner destroys it. Starts a browser if none runs. */
  openAlone(o: Alone): Promise<{ win: PageWindow; close(): Promise<void> }>
  /** Number of a window in the window system, where other programs can attach to it. */
  systemId(win: PageWindow): Promise<string | undefined>
}

export const ENGLISH_TEXTS: DialogTexts = {
  ok: 'OK',
  cancel: 'Cancel',
  open: 'Open',
  save: 'Save',
  select: 'Select',
  name: 'Name',
  modified: 'Modified',
  size: 'Size',
  newFolder: 'New Folder',
  folderName: 'Name of the new folder',
  hiddenFiles: 'Hidden files',
  emptyFolder: 'Nothing to choose here.',
  replace: 'Replace',
  replaceQuestion: '“{name}” exists already. Replace it?',
  checked: 'checked',
  notChecked: 'not checked',
  folder: 'Folder',
  parentFolder: 'Parent folder',
  fileType: 'File type',
}

type Kind = Parameters<NonNullable<Dialogs['answer']>>[0]
type Options = Parameters<NonNullable<Dialogs['answer']>>[1]

export class DrawnDialogs implements Dialogs {
  texts = ENGLISH_TEXTS
  explain = ({ message }: Error): string => message
  answer?: (kind: Kind, options: Options) => unknown
  /** The next file is mostly beside the last one. */
  #lastFolder = ''

  constructor(private readonly desk: Desk) {}

  async open(win: Win | null, o: OpenOptions): Promise<string[]> {
    const answer = await this.answer?.('open', o)
    if (answer !== undefined) return answer as string[]
    return this.#chooseFiles(win, this.#question('open', o, this.#lastFolder))
  }

  async save(win: Win | null, o: SaveOptions): Promise<string> {
    const answer = await this.answer?.('save', o)
    if (answer !== undefined) return answer as string
    const [path = ''] = await this.#chooseFiles(win, this.#question('save', o))
    return path
  }

  async message(win: Win | null, o: BoxOptions): Promise<BoxAnswer> {
    const answer = await this.answer?.('message', o)
    if (answer !== undefined) return answer as BoxAnswer
    const shown = await this.#draw(win, o.title ?? '', 460, 200, (page, isAlone) => showBox(page, o, isAlone))
    return shown ?? cancelled(o)
  }

  async errorBox(title: string, content: string): Promise<void> {
    console.error(`${title}\n${content}`)
    if ((await this.answer?.('error', { title, content })) !== undefined) return
    // Nobody could close it.
    if (this.desk.isHeadless() || !hasDisplay() || (await showNativeError(title, content))) return
    await this.message(null, { type: 'error', title, message: title, detail: content, buttons: [this.texts.ok] })
  }

  #question(kind: 'open' | 'save', o: OpenOptions & SaveOptions, lastFolder?: string): FileQuestion {
    const { filters = [], multiple = false, defaultPath } = o
    const asked = o.directories ? 'folder' : kind
    const title = this.texts[asked === 'folder' ? 'select' : asked]
    return { kind: asked, title, start: defaultPath || lastFolder || folder('documents'), filters, multiple }
  }

  async #chooseFiles(win: Win | null, question: FileQuestion): Promise<string[]> {
    const chosen = await this.#askForFiles(win, question)
    if (chosen[0]) this.#lastFolder = dirname(chosen[0])
    return chosen
  }

  async #askForFiles(win: Win | null, question: FileQuestion): Promise<string[]> {
    const owner = win instanceof PageWindow && win.canDraw ? win : null
    // Without one the page would only lose the focus for a moment, which a screen reader tells.
    if (!this.desk.isHeadless() && findNativeDialogs().length > 0) {
      const parent = owner ? await this.desk.systemId(owner) : undefined
      owner?.tellHost({ t: 'shield', on: true })
      try {
        const chosen = await askNatively({ ...question, parent })
        if (chosen) return chosen
      } finally {
        owner?.tellHost({ t: 'shield', on: false })
      }
    }
    const chosen = await this.#draw(owner, question.title, 760, 560, (page, isAlone) =>
      askDrawn(page, question, this, isAlone),
    )
    return chosen ?? []
  }

  /** In the window that asked, or in one of its own when there is none that could show it. Null when it closed. */
  async #draw<T>(
    win: Win | null,
    title: string,
    width: number,
    height: number,
    show: (page: PageWindow, isAlone: boolean) => Promise<T>,
  ): Promise<T | null> {
    if (win instanceof PageWindow && win.canDraw) return show(win, false)
    const over = win instanceof PageWindow && !win.isDestroyed ? win : null
    let close: (() => Promise<void>) | undefined
    try {
      const alone = await this.desk.openAlone({ title, width, height, over })
      close = alone.close
      return await show(alone.win, true)
    } catch (error) {
      // Closed by the user before anything stood in it.
      if (error instanceof Gone) return null
      throw error
    } finally {
      await close?.()
    }
  }
}
