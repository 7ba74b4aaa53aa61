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
