import handwriting from '@rokt33r/js-sequence-diagrams/dist/danielbd.woff2?url'
import type { IFontFile } from './messages'

/** Renderers write in all of them. */
const SHAPES = ['', 'bold', 'italic', 'bold italic']

const HANDWRITING = 'daniel'

/** Sequence diagrams are written by hand. */
async function loadHandwriting(): Promise<IFontFile> {
  const bytes = await (await fetch(handwriting)).arrayBuffer()
  document.fonts.add(await new FontFace(HANDWRITING, bytes).load())
  return { family: HANDWRITING, bytes, descriptors: {} }
}

let byHand: Promise<IFontFile> | undefined
export function handwrittenFont(): Promise<IFontFile> {
  byHand ??= loadHandwriting().catch((error: unknown) => {
    // Forgetting a failed load lets the next sequence diagram try again.
    byHand = undefined
    throw error
  })
  return byHand
}

/** The fonts of the page's style sheets that a text in one of the families needs. */
export async function findFonts(families: string, text: string): Promise<IFontFile[]> {
  // Resolves to the faces whose unicode range covers the text, so a family split over many files
  // yields only the needed ones.
  const faces = await allThatLoad(SHAPES.map((shape) => document.fonts.load(`${shape} 16px ${families}`, text)))
  const needed = new Set(faces.flat().map(nameOf))
  if (needed.size === 0) return []
  const rules = [...document.styleSheets].flatMap(fontRules).filter(({ style }) => needed.has(nameOfRule(style)))
  return allThatLoad(rules.map(readFont))
}

/** A font that does not leaves its letters to those of the system, and the diagram is drawn all the same. */
async function allThatLoad<T>(fonts: ReadonlyArray<Promise<T>>): Promise<T[]> {
  const results = await Promise.allSettled(fonts)
  return results.flatMap((result) => (result.status === 'fulfilled' ? [result.value] : []))
}

function fontRules(sheet: CSSStyleSheet): CSSFontFaceRule[] {
  try {
    return [...sheet.cssRules].filter((rule) => rule instanceof CSSFontFaceRule)
  } catch {
    // One from elsewhere does not tell its rules.
    return []
  }
}

const withoutQuotes = (name: string) => name.replace(/^["']|["']$/g, '')
const nameOf = ({ family, style, weight, unicodeRange }: FontFace) =>
  [withoutQuotes(family), style, weight, unicodeRange].join()
/**
 * Must build the same key as nameOf. A rule may omit descriptors that a FontFace reports as
 * defaults: one with only the family "Foo" gives "Foo,normal,normal,U+0-10FFFF".
 */
const nameOfRule = (style: CSSStyleDeclaration) =>
  [
    withoutQuotes(style.getPropertyValue('font-family')),
    style.getPropertyValue('font-style') || 'normal',
    style.getPropertyValue('font-weight') || 'normal',
    style.getPropertyValue('unicode-range') || 'U+0-10FFFF',
  ].join()

/**
 * By absolute address. Requests are posted without a transfer list, which copies the buffers and
 * leaves these usable.
 */
const files = new Map<string, Promise<ArrayBuffer>>()

async function readFont({ style, parentStyleSheet }: CSSFontFaceRule): Promise<IFontFile> {
  const [, address] = /url\("?(.*?)"?\)/.exec(style.getPropertyValue('src')) ?? []
  if (!address) throw new Error('A font that the system has is no file of the page.')
  // Relative addresses count from their style sheet, or from the document where the sheet is
  // inline.
  const { href } = new URL(address, parentStyleSheet?.href ?? document.baseURI)
  const bytes = files.get(href) ?? fetch(href).then((response) => response.arrayBuffer())
  files.set(href, bytes)
  return {
    family: withoutQuotes(style.getPropertyValue('font-family')),
    bytes: await bytes,
    descriptors: {
      style: style.getPropertyValue('font-style') || 'normal',
      weight: style.getPropertyValue('font-weight') || 'normal',
      unicodeRange: style.getPropertyValue('unicode-range') || 'U+0-10FFFF',
    },
  }
}
