const DOCUMENT_FONTS = [
  '1em "Source Sans 3"',
  '600 1em "Source Sans 3"',
  'italic 1em "Source Sans 3"',
  '1em "JetBrains Mono"',
]

async function load(): Promise<void> {
  const fonts = DOCUMENT_FONTS.map((font) => document.fonts.load(font))
  for (const { status } of await Promise.allSettled(fonts))
    if (status === 'rejected') console.error('A font of the application cannot be read.')
}

let loaded: Promise<void> | undefined

/** A document that is laid out before its fonts are there changes its heights once more, and what is read moves. */
export const loadDocumentFonts = (): Promise<void> => {
  loaded ??= load()
  return loaded
}
