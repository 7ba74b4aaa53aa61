/** The first heading of the highest level; empty when the text has none. Marks count anywhere in a line. */
export function getRecommendTitleFromMarkdownString(markdown: string): string {
  let title = ''
  let titleLevel = 7
  for (const [, marks = '', content = ''] of markdown.matchAll(/(#{1,6}) (.*\S)/g)) {
    if (marks.length >= titleLevel) continue
    title = content.trim()
    titleLevel = marks.length
    if (titleLevel === 1) break
  }
  return title
}

/** What a save dialog proposes for a new document, without extension. */
export const proposeFileName = (markdown: string, filename: string): string =>
  toFileName(getRecommendTitleFromMarkdownString(markdown)) || toFileName(filename) || 'Untitled'

/** Leaves out what some system refuses in a name, and what no system has room for. */
export function toFileName(text: string): string {
  // biome-ignore lint/suspicious/noControlCharactersInRegex: these are the ones to remove
  const characters = [...text.slice(0, 200).replace(/[\\/:*?"<>|\u0000-\u001f\u007f]/g, '')]
  while (Buffer.byteLength(characters.join('')) > 200) characters.pop()
  return characters.join('').trim()
}
