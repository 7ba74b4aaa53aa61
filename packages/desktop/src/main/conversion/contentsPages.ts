/** The page numbers of a printed table of contents. A style cannot ask for them, so the first print tells them. */

/** Entries as the page has them: the link, and the dots that lead to its number. */
const ENTRY = /(<a class="toc-h\d" href="#([^"]*)">[^<]*<\/a><span class="dots"><\/span>)/g

/** Without numbers, the entries have the room for them. */
export const numberContents = (page: string, numbers: ReadonlyMap<string, number> = new Map()): string =>
  page.replace(ENTRY, (entry, _link, id: string) => {
    const number = numbers.get(new URL(`#${id}`, 'file:///').hash.slice(1))
    return `${entry}<span class="toc-page">${number ?? ''}</span>`
  })

/** A PDF writes some characters of a name by their codes. */
const readName = (name: string): string =>
  name.replace(/#([\dA-F]{2})/gi, (_, code: string) => String.fromCharCode(Number.parseInt(code, 16)))

/** By the fragment of the address that leads there. The browser writes these parts of a PDF as plain text. */
export function pageNumbersOf(pdf: Uint8Array): Map<string, number> {
  const text = Buffer.from(pdf).toString('latin1')
  const objects = new Map<string, string>()
  for (const [, id = '', content = ''] of text.matchAll(
    /^(\d+) 0 obj\n(<<\/(?:Type \/(?:Pages|Catalog)\b|[^\n]* \[\d+ 0 R \/XYZ )[\s\S]*?)\nendobj/gm,
  ))
    objects.set(id, content)
  const catalog = [...objects.values()].find((content) => content.includes('/Type /Catalog')) ?? ''
  const named = (key: string): string => new RegExp(`/${key} (\\d+) 0 R`).exec(catalog)?.[1] ?? ''

  const pages: string[] = []
  const collect = (id: string): void => {
    const kids = /\/Kids \[([^\]]*)\]/.exec(objects.get(id) ?? '')?.[1]
    if (kids === undefined) pages.push(id)
    else for (const [, kid = ''] of kids.matchAll(/(\d+) 0 R/g)) collect(kid)
  }
  collect(named('Pages'))
  const places = objects.get(named('Dests')) ?? ''
  return new Map(
    [...places.matchAll(/\/(\S+) \[(\d+) 0 R/g)].map(([, name = '', page = '']) => [
      readName(name),
      pages.indexOf(page) + 1,
    ]),
  )
}
