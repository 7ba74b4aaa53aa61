const DEFINITION_START = /<div class="footnote-block" data-identifier="([^"]*)">/g
const CODE = /<(code|pre)\b[^>]*>[\s\S]*?<\/\1>/g
const REFERENCE = /\[\^([^[\]\s]+)\]/g
const PLACEHOLDER = /_VORNA_FN_GUARD_(\d+)_/g

/** Footnotes at the end of a page in the order in which the text refers to them, as numbers that lead there and back. */
export function transformFootnotes(html: string): string {
  const definitions = new Map<string, string>()
  const text = cutDefinitions(html, definitions)
  if (definitions.size === 0) return html
  const numbers = new Map<string, number>()
  const refer = (part: string) => numberReferences(part, definitions, numbers)
  const body = refer(text)
  const notes: string[] = []
  const write = (identifier: string, number: number, back = (note: string) => appendBackref(note, number)) =>
    notes.push(`<li id="fn-${number}">${back(refer(definitions.get(identifier) ?? ''))}</li>`)
  // Those that only other notes refer to join in on the way.
  for (const [identifier, number] of numbers) write(identifier, number)
  // What nothing refers to is there to be read all the same, and no way leads back from it.
  const lone = [...definitions.keys()].filter((identifier) => !numbers.has(identifier))
  for (const identifier of lone) numbers.set(identifier, numbers.size + 1)
  for (const identifier of lone) write(identifier, numbers.get(identifier) ?? 0, (note) => note)
  return `${body.trimEnd()}\n\n<section class="footnotes">\n<ol>\n${notes.join('\n')}\n</ol>\n</section>\n`
}

function numberReferences(
  html: string,
  definitions: ReadonlyMap<string, string>,
  numbers: Map<string, number>,
): string {
  const codes: string[] = []
  const guarded = html.replace(CODE, (code) => `_VORNA_FN_GUARD_${codes.push(code) - 1}_`)
  const refer = (identifier: string) => {
    const number = numbers.get(identifier) ?? numbers.size + 1
    numbers.set(identifier, number)
    return `<sup class="footnote-ref"><a href="#fn-${number}" id="fnref-${number}">${number}</a></sup>`
  }
  const referring = guarded.replace(/<[^<>]*>|\[\^([^[\]\s]+)\]/g, (written, identifier?: string) => {
    if (identifier !== undefined) return definitions.has(identifier) ? refer(identifier) : written
    // In a tag it belongs to an attribute. What the words for a picture refer to stands behind it.
    if (!written.startsWith('<img')) return written
    let cited = ''
    const image = written.replace(REFERENCE, (reference, name: string) => {
      if (!definitions.has(name)) return reference
      cited += refer(name)
      return ''
    })
    return image + cited
  })
  return referring.replace(PLACEHOLDER, (placeholder, slot: string) => codes[Number(slot)] ?? placeholder)
}

/** Takes the definitions out; the first of each identifier counts. */
function cutDefinitions(html: string, definitions: Map<string, string>): string {
  let text = ''
  let from = 0
  for (const match of html.matchAll(DEFINITION_START)) {
    if (match.index < from) continue
    const [start, identifier = ''] = match
    const contentStart = match.index + start.length
    const contentEnd = endOfDiv(html, contentStart)
    const content = html.slice(contentStart, contentEnd)
    if (!definitions.has(identifier)) {
      definitions.set(identifier, '')
      definitions.set(identifier, cutDefinitions(content, definitions))
    }
    text += html.slice(from, match.index)
    from = contentEnd + (/^<\/div>\s*/.exec(html.slice(contentEnd))?.[0].length ?? 0)
  }
  return text + html.slice(from)
}

/** A definition can hold elements of the same kind. */
function endOfDiv(html: string, from: number): number {
  const tags = /<(\/?)div\b/g
  tags.lastIndex = from
  let depth = 1
  for (let tag = tags.exec(html); tag; tag = tags.exec(html)) {
    depth += tag[1] ? -1 : 1
    if (depth === 0) return tag.index
  }
  return html.length
}

/** The way back stands at the end of the note's last paragraph. */
function appendBackref(definition: string, number: number): string {
  const back = ` <a href="#fnref-${number}" class="footnote-backref">↩</a>`
  const end = definition.lastIndexOf('</p>')
  return end < 0 ? definition + back : definition.slice(0, end) + back + definition.slice(end)
}
