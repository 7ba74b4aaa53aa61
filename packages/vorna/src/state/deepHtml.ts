/** More elements in each other than any page has, and few enough for a browser to read in no time. */
const MAX_OPEN = 1000

/** Without an end tag, and those that the next one of their kind ends. */
const NEVER_NEST = /^(?:area|base|br|col|embed|hr|img|input|link|meta|source|track|wbr|p|li|dt|dd|tr|td|th|option)$/i

/**
 * A browser needs time that grows with the square of the depth to parse HTML, and it parses before anything can look
 * at the elements. What is nested so deeply is no page; its text is taken.
 */
export function withoutDeepNesting(html: string): string {
  let open = 0
  for (const [tag, end, name = ''] of html.matchAll(/<(\/?)([a-z][^\s/<>]*)[^<>]*>/gi)) {
    if (NEVER_NEST.test(name) || tag.endsWith('/>')) continue
    open = end ? Math.max(open - 1, 0) : open + 1
    if (open > MAX_OPEN) return html.replace(/<[^<>]*>/g, ' ')
  }
  return html
}
