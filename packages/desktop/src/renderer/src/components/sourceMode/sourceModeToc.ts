const FENCE = /^ {0,3}(`{3,}|~{3,})/
const ATX_HEADING = /^ {0,3}#{1,6}(?:\s|$)/
const UNDERLINE = /^ {0,3}(?:=+|-+)\s*$/
/** Its last line would read as the underline of a heading. */
const FRONT_MATTER = /^(---|\+\+\+|;;;)[^\S\n]*\n(?:[\s\S]*?\n)?\1[^\S\n]*(?:\n|$)/

/** The line of the heading that stands at this place in the table of contents; -1 when there is none. */
export function findMarkdownHeadingLine(markdown: string, headingIndex: number): number {
  if (headingIndex < 0) return -1
  const lines = markdown.split('\n')
  const start = (FRONT_MATTER.exec(markdown)?.[0].split('\n').length ?? 1) - 1
  let fence = ''
  let count = 0
  for (let index = start; index < lines.length; index++) {
    const line = lines[index] ?? ''
    const marker = FENCE.exec(line)?.[1]?.[0]
    if (marker) {
      if (!fence) fence = marker
      else if (fence === marker) fence = ''
      continue
    }
    if (fence) continue
    const isUnderlined = !ATX_HEADING.test(line) && line.trim() !== '' && UNDERLINE.test(lines[index + 1] ?? '')
    if (!isUnderlined && !ATX_HEADING.test(line)) continue
    if (count === headingIndex) return index
    count += 1
    if (isUnderlined) index += 1
  }
  return -1
}
