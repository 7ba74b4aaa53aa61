import { partition } from 'es-toolkit'
import { bus } from '../bus'
import { desktop, ipc } from '../services/bridge'

/** How long the import dialog outlives the last word from the drag: leaving the window is told by silence. */
const HIDE_DELAY = 300

const isPicture = ({ type }: File) => type.startsWith('image/')

/** Pictures go into the document, and the others are opened or imported. */
function takeFiles(files: readonly File[]): void {
  // The others may open tabs: pictures go into the document that was there.
  const [pictures, others] = partition(files, isPicture)
  if (pictures.length > 0) bus.emit('insertPictures', pictures)
  ipc.send(
    'ov::window::drop',
    others.map((file) => desktop.fileDrop.getPathForFile(file)),
  )
}

/** Pictures alone belong to the document under them. */
function bringsDocuments({ types, items }: DataTransfer): boolean {
  if (!types.includes('Files')) return false
  // One that is dragged out of a page brings its address along.
  const files = [...items].filter(({ kind }) => kind === 'file')
  return files.length === 0 || !files.every(({ type }) => type.includes('image'))
}

/** Files that are dragged over the window open the import dialog. */
export function importDroppedFiles(): void {
  let timer: ReturnType<typeof setTimeout> | undefined
  // The dialog comes up under the pointer, which may let go before it moves again.
  window.addEventListener('dragenter', (event) => {
    if (event.dataTransfer && bringsDocuments(event.dataTransfer)) event.preventDefault()
  })
  window.addEventListener('dragover', (event) => {
    const { dataTransfer } = event
    const types = dataTransfer?.types ?? []
    if (!dataTransfer || types.length === 0) return
    if (types.includes('Files')) {
      if (bringsDocuments(dataTransfer)) {
        event.preventDefault()
        clearTimeout(timer)
        timer = setTimeout(() => bus.emit('importDialog', false), HIDE_DELAY)
        bus.emit('importDialog', true)
      }
      dataTransfer.dropEffect = 'copy'
    } else if (!types.includes('text/uri-list')) {
      event.stopPropagation()
      dataTransfer.dropEffect = 'none'
    }
  })
  // Whoever lets go before the dialog is there, or beside its box, means the same.
  window.addEventListener(
    'drop',
    (event) => {
      const files = [...(event.dataTransfer?.files ?? [])]
      if (files.every(isPicture)) return
      event.preventDefault()
      event.stopPropagation()
      takeFiles(files)
      clearTimeout(timer)
      bus.emit('importDialog', false)
    },
    true,
  )
}
