/** File names that the application treats as documents or images. */

export const MARKDOWN_EXTENSIONS: readonly string[] = [
  'markdown',
  'mdown',
  'mkdn',
  'md',
  'mkd',
  'mdwn',
  'mdtxt',
  'mdtext',
  'mdx',
  'text',
  'txt',
]

/** One file-name glob per extension. */
export const MARKDOWN_INCLUSIONS: readonly string[] = MARKDOWN_EXTENSIONS.map((extension) => `*.${extension}`)

/** What the browser engine can show in a document. */
export const IMAGE_EXTENSIONS: readonly string[] = [
  'jpeg',
  'jpg',
  'png',
  'gif',
  'svg',
  'webp',
  'avif',
  'apng',
  'bmp',
  'ico',
]

const endsWithOneOf = (name: string, extensions: readonly string[]): boolean => {
  const lower = name.toLowerCase()
  return extensions.some((extension) => lower.endsWith(`.${extension}`))
}

/** Callers pass what came from outside, so a value that is no text is simply no document. */
export const hasMarkdownExtension = (name: unknown): boolean =>
  typeof name === 'string' && endsWithOneOf(name, MARKDOWN_EXTENSIONS)

export const hasImageExtension = (name: unknown): boolean =>
  typeof name === 'string' && endsWithOneOf(name, IMAGE_EXTENSIONS)
