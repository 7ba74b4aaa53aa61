/*
 * Stands in for the system clipboard: copy and cut dispatch an event and read back what listeners
 * wrote, while paste hands a filled event straight to the editor's handler.
 */
import type { TestEditor } from './editor'

export interface IClipboardContents {
  text?: string
  html?: string
  files?: File[]
}

export function clipboardEvent(type: string, { text, html, files = [] }: IClipboardContents): ClipboardEvent {
  const clipboardData = new DataTransfer()
  // An empty string still adds its type; only undefined leaves it out.
  if (text !== undefined) clipboardData.setData('text/plain', text)
  if (html !== undefined) clipboardData.setData('text/html', html)
  for (const file of files) clipboardData.items.add(file)
  return new ClipboardEvent(type, { clipboardData, bubbles: true, cancelable: true })
}

/** What the platform would find on its clipboard afterwards. */
export function copy(
  { vorna }: TestEditor,
  type: 'copy' | 'cut' = 'copy',
): Required<Omit<IClipboardContents, 'files'>> {
  const event = clipboardEvent(type, {})
  // Listeners run before dispatchEvent returns, so what they set synchronously can be read right
  // after.
  vorna.domNode.dispatchEvent(event)
  return {
    text: event.clipboardData?.getData('text/plain') ?? '',
    html: event.clipboardData?.getData('text/html') ?? '',
  }
}

/** Settles when the paste has been applied. */
export async function paste({ vorna }: TestEditor, contents: IClipboardContents) {
  // Called directly because dispatchEvent returns no promise to await.
  await vorna.editor.clipboard.pasteHandler(clipboardEvent('paste', contents))
}
