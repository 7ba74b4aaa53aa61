import { readFile, stat } from 'node:fs/promises'
import { basename, extname, resolve } from 'node:path'
import type { EncodingInfo, LineEnding, RawDocument, SaveOptions, TrailingNewline } from '../../common/records'
import { isBinary } from './binary'
import { decodeText, encodeOver, encodeText, hasTwinCodes, wasReadWithLoss } from './charset'
import { createStamp, type FileStamp } from './fileStamp'
import { convertLineEndings, findLineEndings, findTrailingNewline } from './lineEndings'
import { writeFile } from './writeFile'

const readStamps = new WeakMap<RawDocument, FileStamp>()

/** The state of the file from which the document was read. */
export const getReadStamp = (doc: RawDocument): FileStamp | undefined => readStamps.get(doc)

/**
 * Reads a document with everything that is needed to write it back the way it came. Rule 2 of
 * `trimTrailingNewline` asks for the rule that the file itself follows.
 */
export async function loadMarkdownFile(
  pathname: string,
  preferredEol: LineEnding,
  autoGuessEncoding = true,
  trimTrailingNewline: TrailingNewline = 2,
  autoNormalizeLineEndings = false,
  defaultEncoding?: string,
): Promise<RawDocument> {
  // Taken first: a file that changes while it is read counts as changed since.
  const stats = await stat(resolve(pathname))
  // A pipe would wait for somebody who writes, and hold up whatever else is read or saved.
  if (!stats.isFile()) throw new Error(`"${pathname}" is not a file.`)
  const bytes = await readFile(resolve(pathname))
  if (isBinary(bytes)) throw new Error(`"${basename(pathname)}" is not a text document.`)
  const { text, encoding } = decodeText(bytes, autoGuessEncoding, defaultEncoding)
  const found = findLineEndings(text)
  const lineEnding = found.lineEnding ?? preferredEol
  const markdown = convertLineEndings(text, 'lf')
  const doc: RawDocument = {
    markdown,
    filename: basename(pathname),
    pathname,
    encoding,
    lineEnding,
    adjustLineEndingOnSave: lineEnding !== 'lf' && !autoNormalizeLineEndings,
    trimTrailingNewline: trimTrailingNewline === 2 ? findTrailingNewline(markdown) : trimTrailingNewline,
    isMixedLineEndings: found.isMixed,
  }
  readStamps.set(doc, { ...createStamp(stats, bytes), encoding: encoding.encoding })
  return doc
}

/**
 * Writes the text as it is given, apart from line endings and encoding. A path without extension gets ".md".
 * `lastLook` comes right before the file changes, and can refuse that by failing.
 */
export async function writeMarkdownFile(
  pathname: string,
  markdown: string,
  options: SaveOptions,
  lastLook?: () => Promise<void>,
): Promise<FileStamp> {
  const path = extname(pathname) ? pathname : `${pathname}.md`
  const text = options.adjustLineEndingOnSave ? convertLineEndings(markdown, options.lineEnding) : markdown
  const stamp = await writeFile(path, await encodeFor(path, text, options.encoding), lastLook)
  return { ...stamp, encoding: options.encoding.encoding }
}

/** Some bytes of a file are only known from the file itself. */
async function encodeFor(path: string, text: string, info: EncodingInfo): Promise<Uint8Array> {
  const hasUnreadable = text.includes('\uFFFD')
  const old =
    hasUnreadable || hasTwinCodes(info.encoding) ? await readFile(resolve(path)).catch(() => undefined) : undefined
  if (!old) return encodeText(text, info)
  // The sign for an unreadable character would take the place of the bytes that it stands for.
  if (hasUnreadable && wasReadWithLoss(old))
    throw new Error(
      `The file is no valid "${info.encoding}" text. Saving it would destroy the characters that show as "\uFFFD". Let its encoding be guessed and open it again, or save under another name.`,
    )
  return encodeOver(old, text, info)
}
