import { bus } from '../bus'

/** How long the import dialog outlives the last word from the drag: leaving the window is told by silence. */
const HIDE_DELAY = 300

/** Files that are dragged over the window open the import dialog. Pictures belong to the document. */
export function importDroppedFiles(): void {
  let timer: ReturnType<typeof setTimeout> | undefined
  window.addEventListener('dragover', (event) => {
    const { dataTransfer } = event
    const types = dataTransfer?.types ?? []
    if (!dataTransfer || types.length === 0) return
    if (types.includes('Files')) {
      // One that is dragged out of a page brings its address along.
      const files = [...dataTransfer.items].filter(({ kind }) => kind === 'file')
      const arePictures = files.length > 0 && files.every(({ type }) => type.includes('image'))
      if (!arePictures) {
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
}
