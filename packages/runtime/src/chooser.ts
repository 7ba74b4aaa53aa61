/** The drawn file chooser: the page shows, this side reads the folders and checks what was chosen. */
import { existsSync } from 'node:fs'
import { mkdir, readdir, stat } from 'node:fs/promises'
import { homedir } from 'node:os'
import { basename, dirname, join, parse, resolve } from 'node:path'
import { showBox } from './box'
import { type FileQuestion, isFolder, splitStart } from './fileDialog'
import { folder } from './folders'
import type { ChooserEntry, ChooserFolder, ChooserPlace, FromHost, ToHost } from './inject/contract'
import type { Dialogs } from './types'
import type { PageWindow } from './window'

/** Made when the first folder is shown: it takes longer than all else that the start waits for here. */
let collator: Intl.Collator | undefined

/**
 * The stats run side by side, and one that fails costs only its own entry. A folder that cannot be
 * listed rejects, which the caller has to handle. Because stat follows links, a link to a folder
 * counts as a folder.
 */
async function readFolder(path: string): Promise<ChooserFolder> {
  const names = await readdir(path)
  const entries = await Promise.all(
    names.map(async (name): Promise<ChooserEntry> => {
      try {
        const found = await stat(join(path, name))
        return { name, isFolder: found.isDirectory(), size: found.size, mtimeMs: found.mtimeMs }
      } catch {
        // A link without a target, or a file that has just gone: choosing it tells what is wrong.
        return { name, isFolder: false, size: 0, mtimeMs: 0 }
      }
    }),
  )
  // Numeric order puts "file2" before "file10".
  collator ??= new Intl.Collator(undefined, { numeric: true })
  const { compare } = collator
  // Folders come first: for a file a and a folder b the difference is 1, so b moves ahead. Names
  // decide only when it is 0.
  entries.sort((a, b) => Number(b.isFolder) - Number(a.isFolder) || compare(a.name, b.name))
  const parent = dirname(path)
  // The dirname of a root is the root itself, which gives a null parent.
  return { path, parent: parent === path ? null : parent, entries }
}

function places(): ChooserPlace[] {
  const named = (['desktop', 'documents', 'downloads', 'pictures'] as const).map(folder).filter(isFolder)
  const root = parse(process.cwd()).root
  // The set drops repeated paths and keeps the first, so the home folder stays on top.
  const paths = [...new Set([homedir(), ...named, root])]
  return paths.map((path) => ({ name: basename(path) || path, path }))
}

let lastId = 0

/**
 * Resolves to the chosen paths, or to an empty list when nothing was chosen. While the answer is
 * undefined, the chooser stays open.
 */
export async function askDrawn(
  win: PageWindow,
  { kind, title, start, filters, multiple }: FileQuestion,
  { texts, explain }: Pick<Dialogs, 'texts' | 'explain'>,
  isAlone: boolean,
): Promise<string[]> {
  const id = ++lastId
  const [startFolder, name] = splitStart(resolve(start))
  let current = await readFolder(startFolder)
  const options = { kind, title, multiple, filters, name, places: places(), texts }
  const question: ToHost = { t: 'chooser', id, options, folder: current, isAlone }

  const go = async (path: string) => {
    // Assigned only once the read has succeeded, so after a failure typed names still resolve
    // against the folder on show.
    current = await readFolder(path)
    // A page that reloads shows the folder where the user had come to.
    question.folder = current
    win.tellHost({ t: 'chooser-folder', id, folder: current })
  }

  // "~/notes" leads to the home folder, while "~notes" stays a plain name in the current one. An
  // absolute path ignores the current folder.
  const find = (path: string) => resolve(current.path, path.replace(/^~(?=$|[\\/])/, homedir()))

  const replaces = async (path: string): Promise<boolean> => {
    // Given as a function, because a name containing "$&" would be expanded if passed as a string.
    const message = texts.replaceQuestion.replace('{name}', () => basename(path))
    const buttons = [texts.replace, texts.cancel]
    const answer = await showBox(win, { type: 'warning', message, buttons, defaultId: 1, cancelId: 1 })
    // A window closed under the box gives null, which counts as not replacing.
    return answer?.response === 0
  }

  const accept = async (names: string[]): Promise<string[] | undefined> => {
    const paths = names.map(find)
    const [first] = paths
    if (first === undefined) return []
    if (kind === 'folder') return paths.filter(isFolder)
    // A single folder is entered, not returned, when files are asked for.
    if (paths.length === 1 && isFolder(first)) {
      await go(first)
      return undefined
    }
    if (kind === 'open') {
      // One missing file throws and so refuses the whole selection; the chooser stays open with
      // the fault.
      for (const path of paths) await stat(path)
      return paths
    }
    const path = dirname(first)
    if (!isFolder(path)) throw Object.assign(new Error(`ENOENT: no such folder, ${path}`), { path })
    if (!existsSync(first) || (await replaces(first))) return paths
    // Back to the name, for another one.
    await go(current.path)
    return undefined
  }

  const answer = async (message: FromHost): Promise<string[] | undefined> => {
    if (!('id' in message) || message.id !== id) return undefined
    try {
      if (message.t === 'chooser-answer') return await accept(message.names)
      if (message.t !== 'chooser-go') return undefined
      const path = find(message.path)
      // Not recursive, so an existing folder or a missing parent fails and is reported below.
      if (message.create) await mkdir(path)
      // A typed path that is no folder passes the same checks as a chosen name.
      if (message.create || isFolder(path)) await go(path)
      else return await accept([path])
    } catch (error) {
      win.tellHost({ t: 'chooser-fault', id, text: explain(error as Error) })
    }
    return undefined
  }

  const chosen = await win.ask(question, answer)
  win.tellHost({ t: 'chooser-close', id, isChosen: kind === 'open' && Boolean(chosen?.length) })
  return chosen ?? []
}
