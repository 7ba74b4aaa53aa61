import type { ImagePathItem } from '../../common/records'

export function registerImagePathHandlers(): void {
  throw new Error('Not there yet')
}
export async function searchFilesAndDir(_folder: string, _name: string): Promise<ImagePathItem[]> {
  throw new Error('Not there yet')
}
/** Stops every folder watch; the last window has closed. */
export function closeImagePathWatchers(): void {}
