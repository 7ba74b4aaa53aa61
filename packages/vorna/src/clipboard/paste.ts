import { once } from 'es-toolkit'
import type { Content } from '../block/base/content'
import { isFormat, tokensAround } from '../block/base/formatText'
import type { Parent } from '../block/base/parent'
import { createBlock, createParagraph } from '../block/registry'
import { PARAGRAPH_TYPES, URL_REG } from '../config'
import { cutSelection } from '../editor/cut'
import { toCellText } from '../editor/joinText'
import { readMarkdown } from '../editor/readMarkdown'
import { tokenizer } from '../inlineRenderer/tokenizer'
import { isInPlace } from '../selection/imageSelection'
import { KeptSelection } from '../selection/keptSelection'
import { holdData } from '../state/heldData'
import { HtmlToMarkdown } from '../state/htmlToMarkdown'
import { type IBlockState, PasteType, SelectionType } from '../types'
import { escapeHTML } from '../utils'
import type { IOrderedRange } from '../vorna'
import type { Clipboard } from '.'
import { asWords, isOwnCopy, isOwnWords, pasteBlocks, recallBlocks, recallSeen } from './copiedBlocks'
import type { IClipboardPayload } from './copy'
import { getClipboardImageFile, getPathOf, insertImageSrc, replaceSelectedImage, resolveImageSrc } from './imagePaste'
import { persistEmbeddedImages } from './imageUploads'
import { mapPieces } from './pagePieces'
import { pasteBack } from './pasteBack'
import { fillCells } from './pasteCells'
import { isCodeBlock, placeCode, readEditorLanguage } from './pastedCode'
import { isStandaloneTableHtml, LONG_PAGE, normalizePastedHTML } from './pastedHtml'
import { keepNumbers, withoutCommonIndent } from './pastedLists'
import { applyParsedPaste } from './pasteMarkdown'

interface IPasteRequest {
  text: string
  html: string
  imageFile: File | null
  /** Of the file, if it is known. */
  imagePath?: string
  pasteType: PasteType
  /** Of the editor that the text is from, if it says so. */
  language?: string
}

/** Where a paste lands. The text between the offsets is replaced. */
export interface IPasteContext {
  anchorBlock: Content
  /** The block as the document knows it: of a cell its table, of source text the block that shows it. */
  wrapperBlock: Parent
  start: number
  end: number
}

export async function pasteSelection(hub: Clipboard, event: ClipboardEvent) {
  event.preventDefault()
  event.stopPropagation()
  const data = event.clipboardData
  if (!data) return
  // Gone once the event is over.
  const text = data.getData('text/plain')
  const language = readEditorLanguage(data)
  // Markdown is no code, however colourful.
  const html = /^(?:markdown|plaintext)$/.test(language) ? '' : data.getData('text/html')
  // Office programs add a picture of the text, and file managers the text of where the picture lies.
  const file = getClipboardImageFile(data)
  const imagePath = file ? getPathOf(file, text) : ''
  const imageFile = text && !imagePath ? null : file
  await applyPaste(hub, { text, html, imageFile, imagePath, pasteType: hub.pasteType, language })
}

export async function pastePlainText(hub: Clipboard, text: string, place?: KeptSelection) {
  await applyPaste(hub, { text, html: '', imageFile: null, pasteType: PasteType.PASTE_AS_PLAIN_TEXT }, place)
}

/**
 * Everything that takes time comes first: the host's answers and the titles of pages. Then the selection goes and
 * the paste comes in one step, in the place where it was asked for, whatever the writer has done since.
 */
export async function applyPaste(hub: Clipboard, request: IPasteRequest, place = new KeptSelection(hub.vorna)) {
  try {
    await pasteAt(hub, request, place)
  } finally {
    place.release()
  }
}

async function pasteAt(hub: Clipboard, request: IPasteRequest, place: KeptSelection) {
  const { vorna, selection } = hub
  const range = placeOf(hub)
  const image = request.imagePath || (await resolveImageSrc(hub, request.imageFile))
  await place.whenShown()
  if (image && selection.image) return replaceSelectedImage(hub, selection.image, image)
  if (!range) return
  if (image) return isOverCells(hub) ? undefined : insertImageSrc(hub, image, place)

  const given = request.text.replace(/\r\n?/g, '\n')
  const page = request.pasteType === PasteType.NORMAL ? await readHtml({ ...request, text: given }, range) : null
  if (page) await persistEmbeddedImages(vorna, page)
  // A picture that was selected in a page comes without any text.
  const text = given || (page?.textContent.trim() ?? '')
  const type = page ? 'html' : isHtmlBlock(text) ? 'code' : 'text'
  const isLong = page && request.html.length > LONG_PAGE
  const pieces = isLong ? await mapPieces(page, (piece) => toMarkdown(hub, piece)) : null
  const markdownOf = once(() => pieces?.filter(Boolean).join('\n\n') ?? (page ? toMarkdown(hub, page) : text))
  await place.whenShown()
  const paste = () => {
    const isNormal = request.pasteType === PasteType.NORMAL
    // The editor's own copies are Markdown alone.
    const isOwn = isNormal && !page
    if (isOwn && pasteBack(hub, text)) return
    const fill = (content: Content) => isNormal && fillCells(content, markdownOf)
    if (isOverCells(hub)) {
      fill(range.first)
      return
    }
    const context = takePlace(hub)
    if (!context || fill(context.anchorBlock)) return
    if (pasteIntoSource(context, text, isOwn ? recallSeen(text) : text)) return
    const isOwnLine = isOwn && isFormat(context.anchorBlock) && isOwnWords(text)
    if (isOwnLine && pasteIntoLine(context, text)) return
    const blocks = isOwn ? recallBlocks(text) : null
    makeRoom(hub, context, () => blocks?.states ?? (type === 'code' ? [] : readMarkdown(hub.vorna, markdownOf())))
    if (!blocks || !pasteBlocks(context, blocks))
      applyText(hub, context, { ...request, text: asWords(text, isOwnLine), type, markdownOf })
  }
  place.edit(() => {
    dropBegunFormats(hub, markdownOf)
    vorna.editor.history.asOneStep(paste)
  })
}

/** What has just been taken from this document. */
export function pasteOwnText(hub: Clipboard, text: string, { blocks, isWords = false, seen }: IClipboardPayload) {
  const context = takePlace(hub)
  if (!context || pasteIntoSource(context, text, seen || text) || (blocks && pasteBlocks(context, blocks))) return
  const isLine = isWords && isFormat(context.anchorBlock)
  if (isLine && pasteIntoLine(context, text)) return
  const words = asWords(text, isLine)
  applyText(hub, context, { text: words, pasteType: PasteType.NORMAL, type: 'text', markdownOf: () => words })
}

/** False where it would have to be one line, and is not. */
function pasteIntoLine({ anchorBlock, start, end }: IPasteContext, text: string): boolean {
  if (text.includes('\n') && !anchorBlock.is('paragraph.content')) return false
  const isAtStart = start === 0 || anchorBlock.text.charAt(start - 1) === '\n'
  anchorBlock.replace({ start, end }, asWords(text, isAtStart))
  return true
}

/** Only a table can be pasted over several cells. */
const isOverCells = ({ selection: { table } }: Clipboard) => table.hasSelection && !table.isSingleCellSelected

/** A single text flows into the one at the caret. */
const isWords = ([first, second]: readonly IBlockState[]) =>
  !first || (!second && (first.name === 'paragraph' || first.name.endsWith('-heading')))

/** What a command has just begun waits for words: blocks would part its markers. In a cell all is words. */
function dropBegunFormats(hub: Clipboard, markdownOf: () => string) {
  const content = placeOf(hub)?.first
  if (!content || !isFormat(content) || !content.typing.hasEmptyFormats || content.is('table.cell.content')) return
  if (!isWords(readMarkdown(hub.vorna, markdownOf()))) content.typing.dropFormats()
}

/** Blocks that are pasted in front of a heading's words leave it a heading. */
function makeRoom({ vorna }: Clipboard, context: IPasteContext, readStates: () => readonly IBlockState[]) {
  const { anchorBlock, wrapperBlock, start, end } = context
  const isBefore =
    start === end && start <= anchorBlock.wordsOffset && anchorBlock.text.length > anchorBlock.wordsOffset
  if (!wrapperBlock.blockName.endsWith('-heading') || !isBefore) return
  if (isWords(readStates())) return
  const paragraph = createParagraph(vorna)
  wrapperBlock.parent?.insertBefore(paragraph, wrapperBlock)
  const content = paragraph.firstContentInDescendant()
  content?.setCursor(0, 0, true)
  if (content) Object.assign(context, { anchorBlock: content, wrapperBlock: paragraph, start: 0, end: 0 })
}

/** The selection, the source of the selected image, or the text of the first cell that is selected. */
function placeOf({ vorna, selection: { table, image } }: Clipboard): IOrderedRange | null {
  if (image) {
    const { block, token } = image
    const { start, end } = token.range
    return isInPlace(image) ? { first: block, firstOffset: start, last: block, lastOffset: end } : null
  }
  if (!table.hasSelection) return vorna._liveSelectionRange()
  const cell = table.cells[0]?.firstChild
  return cell ? { first: cell, firstOffset: 0, last: cell, lastOffset: cell.text.length } : null
}

/** Removes what spans several texts, so that the paste meets a caret or a selection in one. */
function takePlace(hub: Clipboard): IPasteContext | null {
  const place = placeOf(hub)
  if (place && place.first !== place.last) cutSelection(hub.vorna, { keepsPlace: true })
  const range = placeOf(hub)
  const wrapperBlock = range?.first.getAnchor()
  if (!range || !wrapperBlock) return null
  hub.selection.activate(SelectionType.TEXT)
  return { anchorBlock: range.first, wrapperBlock, start: range.firstOffset, end: range.lastOffset }
}

// ---------------------------------------------------------------------------------------------
// What was copied

/** The page to go by; null when the text says it all. */
async function readHtml({ text, html }: IPasteRequest, range: IOrderedRange): Promise<HTMLElement | null> {
  const isAddress = URL_REG.test(text) && !/\s/.test(text)
  // A copied image stands in both fields as its source.
  const given = html.trim() === text.trim() ? '' : html
  // An address that was copied here stands in its text as somebody wanted it.
  if (!given && isOwnCopy(text)) return null
  const link = isAddress ? `<a href="${escapeHTML(text)}">${escapeHTML(text)}</a>` : ''
  const source = given || link || (isStandaloneTableHtml(text) ? text : '')
  if (!source) return null
  const before = range.first.text.slice(0, range.firstOffset)
  const after = range.last.text.slice(range.lastOffset)
  const page = await normalizePastedHTML(source, {
    hasNotes: range.first.vorna.options.footnote,
    preserveBareUrlLinks: given !== '' && isAddress && !canPlainUrlFallbackAutoLink(text, before, after),
  })
  return page.firstChild && page
}

/** Whether an address between these texts is a link without any syntax. */
function canPlainUrlFallbackAutoLink(text: string, before: string, after: string): boolean {
  const tokens = tokenizer(before + text + after, { hasBeginRules: false })
  const { length } = before
  return tokens.some(
    (token) =>
      token.type === 'auto_link_extension' &&
      token.linkType === 'url' &&
      token.range.start === length &&
      token.range.end === length + text.length,
  )
}

function isHtmlBlock(text: string): boolean {
  const source = text.trim()
  const [opening = '', name = ''] = /^<([a-z\d-]+)(?=[ >])[^>\n]*>/i.exec(source) ?? []
  const [closing = ''] = /<\/[a-z\d-]+>$/i.exec(source.slice(-100)) ?? []
  const isWhole = opening !== '' && closing !== '' && source.length > opening.length + closing.length
  return isWhole && PARAGRAPH_TYPES.includes(name.toLowerCase())
}

// ---------------------------------------------------------------------------------------------
// Where it goes

interface ICopiedText extends Pick<IPasteRequest, 'text' | 'pasteType' | 'language'> {
  /** "code" is the source of a single HTML block. */
  type: 'html' | 'text' | 'code'
  /** Of its page if there is one. */
  markdownOf: () => string
}

/** At the start of a document, a line of dashes would begin front matter. */
const toMarkdown = ({ vorna: { options } }: Clipboard, page: HTMLElement) =>
  new HtmlToMarkdown({ bulletListMarker: options.bulletListMarker }).convert(page).replace(/^---(?=\n)/, '***')

function applyText(hub: Clipboard, place: IPasteContext, copied: ICopiedText) {
  const context = intoCode(place, copied.text)
  const { type, pasteType, language = '' } = copied
  const { anchorBlock, start, end } = context
  const isCode = anchorBlock.is('codeblock.content')
  const text = isCode ? copied.text : holdData(copied.text)
  // Of a page's blanks compilers take only the plain ones.
  const literal = type === 'html' ? text.replaceAll('\u00a0', ' ') : text
  const markdown = type === 'html' && !isCode ? copied.markdownOf() : literal

  if (/^ +$/.test(text) && type !== 'code' && !markdown.trim()) applyLiteralPaste(context, text)
  else if (isCode || anchorBlock.is('table.cell.content') || anchorBlock.is('language-input'))
    applyLiteralPaste(context, isCodeBlock(markdown) ? literal : markdown)
  else if (type === 'html') {
    const isWithinText = start > 0 || end < anchorBlock.text.length
    applyParsedPaste(hub, context, placeCode({ markdown, text, language, isWithinText }))
  } else if (type === 'text') applyParsedPaste(hub, context, keepNumbers(withoutCommonIndent(text)))
  else if (pasteType === PasteType.PASTE_AS_PLAIN_TEXT) applyPlainTextBlockHtml(context, text.trim())
  else applyHtmlBlockPaste(context, text.trim())
}

/** A single formula between its dollars. */
const FORMULA_REG = /^\s*(\$\$?)\s*([^$]+?)\s*\1\s*$/

/** In code and formulas within a text, signs stand for themselves. False elsewhere, and for what would end them. */
function pasteIntoSource({ anchorBlock, start, end }: IPasteContext, text: string, seen: string): boolean {
  const source = isFormat(anchorBlock)
    ? tokensAround(anchorBlock.inlineRenderer.tokensOf(anchorBlock), start).find(
        ({ type, range }) => /^inline_(?:code|math)$/.test(type) && range.start < start && start < range.end,
      )
    : null
  // A formula in a formula has no dollars of its own.
  const isInFormula = source?.type === 'inline_math' || anchorBlock.closestBlock('math-block')
  const [, , formula] = (isInFormula && FORMULA_REG.exec(source ? seen : text)) || []
  const signs = formula ?? seen
  if (!formula && (!source || seen.includes(source.raw.charAt(0)))) return false
  if (source && signs.includes('\n')) return false
  anchorBlock.replace({ start, end }, signs)
  return true
}

/** Several lines are no name of a language: whoever has just made the block means its code. */
function intoCode(context: IPasteContext, text: string): IPasteContext {
  const { anchorBlock } = context
  const code = anchorBlock.is('language-input') ? anchorBlock.parent?.lastContentInDescendant() : null
  return code && text.trimEnd().includes('\n') ? { ...context, anchorBlock: code, start: 0, end: 0 } : context
}

/** As characters: never as blocks. */
function applyLiteralPaste({ anchorBlock, start, end }: IPasteContext, text: string) {
  const [line = ''] = text.split('\n', 1)
  const inserted = anchorBlock.is('language-input')
    ? line
    : anchorBlock.is('table.cell.content')
      ? toCellText(text.includes('\n') ? text.trim() : text)
      : text
  anchorBlock.replace({ start, end }, inserted)
}

/** The first line stays text, the others become a block. */
function applyPlainTextBlockHtml({ anchorBlock, wrapperBlock, start, end }: IPasteContext, text: string) {
  const [line = '', ...rest] = text.split('\n')
  anchorBlock.replace({ start, end }, line)
  if (rest.length > 0) insertHtmlBlock(wrapperBlock, rest.join('\n'))
}

function applyHtmlBlockPaste({ anchorBlock, wrapperBlock, start, end }: IPasteContext, text: string) {
  if (start < end) anchorBlock.replace({ start, end }, '')
  const content = insertHtmlBlock(wrapperBlock, text)?.lastContentInDescendant()
  if (!anchorBlock.text && (wrapperBlock.is('paragraph') || wrapperBlock.blockName.endsWith('-heading')))
    wrapperBlock.remove()
  content?.setCursor(content.text.length, content.text.length, true)
}

function insertHtmlBlock(after: Parent, text: string) {
  return after.parent?.insertAfter(createBlock(after.vorna, { name: 'html-block', text }), after)
}
