/** The file chooser for systems without one of their own that we know. The main process reads the folders. */
import type { ChooserEntry, ChooserFolder, ChooserOptions, FromHost } from './contract'
import { controls, element, icon, type Surface } from './surface'

const FOLDER =
  'M2 4.5A1.5 1.5 0 0 1 3.5 3h3l1.5 2h4.5A1.5 1.5 0 0 1 14 6.5v5a1.5 1.5 0 0 1-1.5 1.5h-9A1.5 1.5 0 0 1 2 11.5z'
const FILE = 'M4 2.5h5L12.5 6v7.5h-8.5zM9 2.5V6h3.5'
const UP = 'M8 13V3.5M4 7.5l4-4 4 4'

/**
 * Ties an entry to the element that stands for it, so that the selection, the marks and the lookup
 * from an event all work on the same object.
 */
interface Row {
  entry: ChooserEntry
  node: HTMLElement
}

let formats: { number: Intl.NumberFormat; date: Intl.DateTimeFormat } | undefined
/** Made at first use: every page reads this module, and hardly one shows a chooser. */
function getFormats(): NonNullable<typeof formats> {
  formats ??= {
    number: new Intl.NumberFormat(undefined, { maximumFractionDigits: 1 }),
    date: new Intl.DateTimeFormat(undefined, { dateStyle: 'medium', timeStyle: 'short' }),
  }
  return formats
}

/**
 * Counts in steps of 1000. 1,500,000 has a log10 of about 6.18, a third of which rounds down to
 * step 2, so it reads 1.5 MB. Sizes below 1000 skip the logarithm, which is minus infinity for 0,
 * and sizes beyond the last unit stay in TB.
 */
function sizeText(size: number): string {
  const units = ['B', 'kB', 'MB', 'GB', 'TB']
  const step = size < 1000 ? 0 : Math.min(units.length - 1, Math.floor(Math.log10(size) / 3))
  return `${getFormats().number.format(size / 1000 ** step)} ${units[step]}`
}

/** The fields of the chooser take the page's selection, which does not come back with the focus. */
function rememberSelection(): () => void {
  // The selection object is live, so its nodes and offsets are copied now, before a field of the
  // chooser changes them.
  const selection = getSelection()
  const { anchorNode, anchorOffset = 0, focusNode, focusOffset = 0 } = selection ?? {}
  return () => {
    // The page may have removed either node while the chooser was open; then its selection is left
    // alone. Setting anchor and focus, not start and end, keeps the direction in which it was
    // made.
    if (anchorNode?.isConnected && focusNode?.isConnected)
      selection?.setBaseAndExtent(anchorNode, anchorOffset, focusNode, focusOffset)
  }
}

/**
 * A view without access to the disk: it tells the main process where to go or what was chosen, and
 * changes only when `show`, `fail` or `close` is called in return. Entries of the folder become
 * rows in `#draw`, a click or key marks them through `#select`, and `#submit` turns the marked
 * rows into names.
 */
export class Chooser {
  #dialog = element('dialog', { class: 'box chooser surface', 'aria-labelledby': 'title' })
  #path = element('input', { class: 'path', spellcheck: 'false' })
  #list = element('div', { class: 'list', role: 'listbox', tabindex: '0' })
  #name = element('input', { class: 'name', spellcheck: 'false' })
  #filter = element('select', {})
  #fault = element('p', { class: 'fault', role: 'alert' })
  /** The focus stays in the list when that shows another folder. */
  #spoken = element('div', { class: 'spoken', 'aria-live': 'polite' })
  #accept: HTMLButtonElement
  #folder: ChooserFolder = { path: '', parent: null, entries: [] }
  /**
   * Only the entries that pass the filter, in the order shown. `#draw` makes new objects each
   * time, so `#selected` and `#current` must be emptied with it.
   */
  #rows: Row[] = []
  #selected = new Set<Row>()
  /** Where the arrow keys go on from. */
  #current: Row | null = null
  #showsHidden = false
  #typed = { text: '', at: 0 }
  /**
   * Field initialisers run before the constructor's body, so the selection is noted before the
   * dialog opens and takes the focus.
   */
  #giveBack = rememberSelection()

  constructor(
    surface: Surface,
    readonly id: number,
    private readonly options: ChooserOptions,
    isAlone: boolean,
    private readonly tell: (message: FromHost) => void,
  ) {
    const { kind, title, filters, name, places, texts } = options
    const button = (text: string, action: () => void, className = '') => {
      const node = element('button', { type: 'button', class: className }, text)
      node.addEventListener('click', action)
      return node
    }
    this.#accept = button(title, () => this.#submit(), 'default')
    this.#name.value = name
    this.#list.ariaMultiSelectable = String(options.multiple)
    // Options stand in the order of `filters`, because `#isShown` uses the selected index to look
    // up the extensions.
    for (const { name } of filters) this.#filter.append(element('option', {}, name))

    const up = button('', () => this.#goUp(), 'up')
    up.append(icon('sign-small', UP))
    up.ariaLabel = texts.parentFolder
    this.#path.ariaLabel = texts.folder
    this.#filter.ariaLabel = texts.fileType
    const aside = element('nav', {})
    for (const place of places) aside.append(button(place.name, () => this.#go(place.path), 'place'))
    const hidden = element('input', { type: 'checkbox' })
    hidden.addEventListener('change', () => this.#showHidden(hidden.checked))

    const foot = element('div', { class: 'foot' }, element('label', { class: 'check' }, hidden, texts.hiddenFiles))
    // With one type there is nothing to choose. A field for it would be a stop for nothing, and is read aloud first.
    if (kind !== 'folder' && filters[0]) foot.append(filters.length > 1 ? this.#filter : filters[0].name)
    if (kind !== 'open') foot.append(button(texts.newFolder, () => this.#askNewFolder()))
    const cancel = button(texts.cancel, () => this.#answer([]))
    const buttons = element('div', { class: 'buttons' }, cancel, this.#accept)
    const head = element('div', { class: 'head' }, up, this.#path)
    const field = kind === 'save' ? [element('label', { class: 'field' }, texts.name, this.#name)] : []
    const middle = element('div', { class: 'middle' }, aside, this.#list)
    this.#dialog.append(
      element('h1', { id: 'title' }, title),
      controls(head, ...field, middle, this.#fault, foot, buttons, this.#spoken),
    )

    this.#filter.addEventListener('change', () => this.#draw())
    this.#name.addEventListener('input', () => this.#update())
    this.#list.addEventListener('keydown', (event) => this.#listKey(event))
    this.#list.addEventListener('mousedown', (event) => this.#listMouse(event))
    // The mouse presses of the double click have already selected the row, so `#open` works on the
    // selection. The test for a row keeps a double click on empty space from opening what was
    // selected before.
    this.#list.addEventListener('dblclick', (event) => this.#rowOf(event) && this.#open())
    this.#dialog.addEventListener('keydown', (event) => this.#key(event))
    this.#dialog.addEventListener('cancel', (event) => {
      // The browser would close the dialog by itself. It stays until the main process has the
      // empty answer and calls for `close`.
      event.preventDefault()
      this.#answer([])
    })
    this.#dialog.classList.toggle('alone', isAlone)
    surface.root.append(this.#dialog)
    // A dialog can be shown as modal only once it is in the document, so this follows the append.
    this.#dialog.showModal()
  }

  show(folder: ChooserFolder): void {
    // Tests the folder shown until now and speaks the new one, so it must come before the
    // assignment.
    if (this.#folder.path) this.#spoken.textContent = folder.path
    this.#folder = folder
    this.#path.value = folder.path
    this.#list.ariaLabel = folder.path
    this.#fault.textContent = ''
    this.#draw()
    if (this.options.kind === 'save') {
      this.#name.focus()
      // Selects the name without its ending, so that typing keeps the ending: in `report.txt` the
      // dot is at 6 and `report` is selected. With no dot, or only one at the start as in
      // `.profile`, the whole name is selected.
      const dot = this.#name.value.lastIndexOf('.')
      this.#name.setSelectionRange(0, dot > 0 ? dot : this.#name.value.length)
    } else this.#list.focus()
  }

  /**
   * Folder, rows and selection stay as they were, so the user can try again. The text stands until
   * the next `show`.
   */
  fail(text: string): void {
    this.#fault.textContent = text
  }

  close(): void {
    // Closing gives the focus back, which removing alone would not do. The selection is restored
    // last, after the focus has moved.
    this.#dialog.close()
    this.#dialog.remove()
    this.#giveBack()
  }

  // -------------------------------------------------------------------------------------------

  #go(path: string): void {
    // The path may be a whole one, what the user typed, or just the name of an entry in the folder
    // shown, as `#open` and `#submit` pass it.
    this.tell({ t: 'chooser-go', id: this.id, path, create: false })
  }

  #goUp(): void {
    if (this.#folder.parent !== null) this.#go(this.#folder.parent)
  }

  #answer(names: string[]): void {
    this.tell({ t: 'chooser-answer', id: this.id, names })
  }

  /**
   * Gives a folder only when it is the single row selected; with two folders, or a folder and a
   * file, there is none to go into.
   */
  #selectedFolder(): ChooserEntry | undefined {
    const [row, ...more] = this.#selected
    return more.length === 0 && row?.entry.isFolder ? row.entry : undefined
  }

  /** A double click or Enter in the list goes into a folder, whatever is to be chosen; the button chooses. */
  #open(): void {
    const folder = this.#selectedFolder()
    if (folder) this.#go(folder.name)
    else this.#submit()
  }

  /**
   * When saving, only the name field counts, and a blank one does nothing. When choosing a folder,
   * `.` stands for the one shown if no row is a selected folder. When opening, a single folder is
   * entered, and folders among selected files are left out: `a.txt`, `docs` and `b.txt` answer
   * with the two files.
   */
  #submit(): void {
    const chosen = [...this.#selected].map(({ entry }) => entry)
    const folder = this.#selectedFolder()
    const { kind } = this.options
    if (kind === 'save') {
      if (this.#name.value.trim()) this.#answer([this.#name.value.trim()])
    } else if (kind === 'folder') this.#answer(folder ? [folder.name] : ['.'])
    else if (folder) this.#go(folder.name)
    else if (chosen.length > 0) this.#answer(chosen.filter(({ isFolder }) => !isFolder).map(({ name }) => name))
  }

  /** The name is typed in place of the path, where people look for the folder that they are in. */
  #askNewFolder(): void {
    const { texts } = this.options
    const field = element('input', { class: 'path', placeholder: texts.folderName, spellcheck: 'false' })
    const finish = (name: string) => {
      field.replaceWith(this.#path)
      this.#list.focus()
      // Escape and a blank name both arrive as an empty text, and then no folder is asked for.
      if (name) this.tell({ t: 'chooser-go', id: this.id, path: name, create: true })
    }
    field.addEventListener('keydown', (event) => {
      // Otherwise Enter would reach the dialog's own handler, which would submit the chooser.
      event.stopPropagation()
      if (event.key !== 'Enter' && event.key !== 'Escape') return
      // Keeps Escape from cancelling the whole chooser; it only gives up the new folder.
      event.preventDefault()
      finish(event.key === 'Enter' ? field.value.trim() : '')
    })
    this.#path.replaceWith(field)
    field.focus()
  }

  #showHidden(on: boolean): void {
    this.#showsHidden = on
    this.#draw()
  }

  // -------------------------------------------------------------------------------------------
  // The list

  #isShown({ name, isFolder }: ChooserEntry): boolean {
    if (!this.#showsHidden && name.startsWith('.')) return false
    if (isFolder) return true
    if (this.options.kind === 'folder') return false
    // The list of types keeps its selected index even when it is not on display, so a single
    // filter still applies. Without filters the index finds nothing and every file is shown.
    const extensions = this.options.filters[this.#filter.selectedIndex]?.extensions ?? ['*']
    // The dot belongs to the comparison: `png` accepts `A.PNG` but not `mypng`.
    return extensions.some(
      (extension) => extension === '*' || name.toLowerCase().endsWith(`.${extension.toLowerCase()}`),
    )
  }

  #draw(): void {
    this.#selected.clear()
    this.#current = null
    this.#typed.text = ''
    // Row ids are numbered anew from 0, so an old id would point at a different entry.
    this.#list.removeAttribute('aria-activedescendant')
    this.#rows = this.#folder.entries
      .filter((entry) => this.#isShown(entry))
      .map((entry, at) => {
        const details = entry.isFolder ? '' : sizeText(entry.size)
        const node = element(
          'div',
          { class: entry.isFolder ? 'row folder' : 'row', role: 'option', id: `row-${at}` },
          icon('sign-small', entry.isFolder ? FOLDER : FILE),
          element('span', { class: 'label' }, entry.name),
          element('span', { class: 'info' }, details),
          element('span', { class: 'info' }, entry.mtimeMs ? getFormats().date.format(entry.mtimeMs) : ''),
        )
        return { entry, node }
      })
    const empty = element(
      'p',
      { class: 'empty', role: 'option', 'aria-disabled': 'true' },
      this.options.texts.emptyFolder,
    )
    this.#list.replaceChildren()
    // One by one: a folder can hold more files than a call takes arguments.
    for (const { node } of this.#rows) this.#list.append(node)
    // This note is not among `#rows`, so neither mouse nor keys can select it.
    if (this.#rows.length === 0) this.#list.append(empty)
    this.#list.scrollTop = 0
    this.#update()
  }

  /**
   * Replaces the whole selection and brings marks, name field and button into line with it. A
   * folder leaves the name field alone, so a name already typed survives the way through folders.
   */
  #select(rows: Row[], current: Row | null): void {
    this.#selected = new Set(rows)
    this.#current = current
    for (const row of this.#rows) {
      row.node.classList.toggle('selected', this.#selected.has(row))
      row.node.ariaSelected = String(this.#selected.has(row))
    }
    // The list keeps the focus.
    if (current) this.#list.setAttribute('aria-activedescendant', current.node.id)
    current?.node.scrollIntoView({ block: 'nearest' })
    if (this.options.kind === 'save' && current && !current.entry.isFolder) this.#name.value = current.entry.name
    this.#update()
  }

  #update(): void {
    const { kind } = this.options
    // A folder can be chosen at any time, since the one shown will do; the other kinds need a name
    // or a selected row.
    this.#accept.disabled = kind === 'save' ? !this.#name.value.trim() : kind === 'open' && this.#selected.size === 0
  }

  #rowOf(event: Event): Row | undefined {
    const { target } = event
    return target instanceof Node ? this.#rows.find(({ node }) => node.contains(target)) : undefined
  }

  #listMouse(event: MouseEvent): void {
    const row = this.#rowOf(event)
    if (!row) return
    const { multiple } = this.options
    if (multiple && (event.ctrlKey || event.metaKey)) {
      const rows = new Set(this.#selected)
      // `delete` tells whether the row was selected: if it was, it is now out, and if not, it is
      // added.
      if (!rows.delete(row)) rows.add(row)
      this.#select([...rows], row)
    } else if (multiple && event.shiftKey && this.#current) this.#selectTo(row)
    else this.#select([row], row)
  }

  /**
   * Selects everything between the current row and this one, in either direction. The current row
   * is put back afterwards as the fixed end: from row 2, Shift and a click on 5 give 2 to 5, and a
   * further one on 0 gives 0 to 2.
   */
  #selectTo(row: Row): void {
    const [from, to] = [this.#rows.indexOf(this.#current ?? row), this.#rows.indexOf(row)]
    const current = this.#current
    this.#select(this.#rows.slice(Math.min(from, to), Math.max(from, to) + 1), row)
    this.#current = current
  }

  #listKey(event: KeyboardEvent): void {
    // With no current row this is -1, so the down arrow begins at row 0; the up arrow gives -2,
    // which is clamped to 0 below.
    const at = this.#current ? this.#rows.indexOf(this.#current) : -1
    // One row less than fits, so that a row stays in sight for orientation: 300 pixels with rows
    // of 30 move by 9. An empty list has no row to measure, and the 1 avoids a division by zero.
    const page = Math.max(1, Math.floor(this.#list.clientHeight / (this.#rows[0]?.node.offsetHeight || 1)) - 1)
    const steps: Record<string, number> = { ArrowDown: at + 1, ArrowUp: at - 1, PageDown: at + page, PageUp: at - page }
    const target = { ...steps, Home: 0, End: this.#rows.length - 1 }[event.key]
    // Alt with an arrow falls through to the plain return, so that the dialog's handler can use it
    // to go to the parent folder.
    if (target !== undefined && !event.altKey) {
      const row = this.#rows[Math.max(0, Math.min(this.#rows.length - 1, target))]
      if (row) this.#select([row], row)
    } else if (event.key.length === 1 && !event.ctrlKey && !event.altKey && !event.metaKey) this.#typeAhead(event.key)
    else return
    event.preventDefault()
  }

  #typeAhead(char: string): void {
    const now = performance.now()
    // Letters less than a second apart build one beginning: `r`, then `e`, looks for `re`. After a
    // longer pause the text starts afresh. The search runs from the top of the list each time.
    const text = (now - this.#typed.at < 1000 ? this.#typed.text : '') + char.toLowerCase()
    this.#typed = { text, at: now }
    const row = this.#rows.find(({ entry }) => entry.name.toLowerCase().startsWith(text))
    if (row) this.#select([row], row)
  }

  #key(event: KeyboardEvent): void {
    const { target } = event
    // On a button, Enter is left to the browser, which clicks it; handling it here as well would
    // submit when Cancel has the focus.
    if (event.key === 'Enter' && !(target instanceof HTMLButtonElement)) {
      event.preventDefault()
      // A key that is held down must not go on to choose what it has just entered.
      if (event.repeat) return
      if (target === this.#path) this.#go(this.#path.value)
      else if (target === this.#list) this.#open()
      else this.#submit()
    } else if ((event.key === 'Backspace' && target === this.#list) || (event.key === 'ArrowUp' && event.altKey)) {
      // Backspace gets here only from the list, since in a field it has to delete text; Alt with
      // the up arrow works throughout the dialog.
      event.preventDefault()
      this.#goUp()
    }
  }
}
