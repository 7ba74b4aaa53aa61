export function getRecommendTitleFromMarkdownString(_markdown: string): string {
  throw new Error('Not there yet')
}
