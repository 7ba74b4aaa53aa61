import type { IImageInfo } from '../types'

export interface IImageAddress {
  /** Empty when the source cannot be shown. */
  src: string
  /** A web address without an image extension: its content type is checked before it is loaded. */
  isUnknownType: boolean
}

/** Where the page finds a picture that a document names. */
export function getImageSrc(_src: string): IImageAddress {
  throw new Error('soon')
}
export function loadImage(
  _url: string,
  _detectContentType = false,
): Promise<{ url: string; width: number; height: number }> {
  throw new Error('soon')
}
/** Nothing when it cannot be told. */
export function checkImageContentType(_url: string): Promise<boolean | undefined> {
  throw new Error('soon')
}
/** The token and the id of a rendered inline image. */
export function getImageInfo(_wrapper: HTMLElement): IImageInfo {
  throw new Error('soon')
}
/** The source as it is written into a Markdown image. */
export function encodeImageSrc(_src: string): string {
  throw new Error('soon')
}
/** The source as it is written into an "img" tag. */
export function correctImageSrc(_src: string): string {
  throw new Error('soon')
}
