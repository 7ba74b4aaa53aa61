/** How badly a title fits what was typed: 0 is best, null when the letters do not stand in it in their order. */
export function misfit(title: string, typed: string): number | null {
  const [text, keyword] = [title.toLowerCase(), typed.toLowerCase()]
  const at = text.indexOf(keyword)
  if (at === 0) return 0
  if (at > 0) return text[at - 1] === ' ' ? 1 : 3
  // "h1" is a heading, and "ol" an ordered list.
  let end = 0
  for (const letter of keyword) {
    const next = text.indexOf(letter, end)
    if (next < 0) return null
    end = next + 1
  }
  return text[0] === keyword[0] ? 2 : 4
}
