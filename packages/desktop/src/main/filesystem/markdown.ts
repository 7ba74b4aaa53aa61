import type { LineEnding, RawDocument, SaveOptions, TrailingNewline } from '../../common/records'

export async function loadMarkdownFile(
  _pathname: string,
  _preferredEol: LineEnding,
  _autoGuessEncoding = true,
  _trimTrailingNewline: TrailingNewline = 2,
  _autoNormalizeLineEndings = false,
): Promise<RawDocument> {
  throw new Error('Not there yet')
}
export async function writeMarkdownFile(_pathname: string, _markdown: string, _options: SaveOptions): Promise<void> {
  throw new Error('Not there yet')
}
