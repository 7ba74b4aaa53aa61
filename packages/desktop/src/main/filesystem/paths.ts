import type { OpenPathInfo } from '../../common/records'

export function isFile(_path: string): boolean {
  throw new Error('Not there yet')
}
export function isDirectory(_path: string): boolean {
  throw new Error('Not there yet')
}
export function isSymbolicLink(_path: string): boolean {
  throw new Error('Not there yet')
}
/** Follows one level of symbolic link. */
export function isFile2(_path: string): boolean {
  throw new Error('Not there yet')
}
/** Follows one level of symbolic link. */
export function isDirectory2(_path: string): boolean {
  throw new Error('Not there yet')
}
export function isMarkdownFile(_path: string): boolean {
  throw new Error('Not there yet')
}
export function isImageFile(_path: string): boolean {
  throw new Error('Not there yet')
}
export function normalizeAndResolvePath(_path: string): string {
  throw new Error('Not there yet')
}
export function normalizeMarkdownPath(_path: string): OpenPathInfo | null {
  throw new Error('Not there yet')
}
