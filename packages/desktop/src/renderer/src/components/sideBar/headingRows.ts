import type { ITocEntry } from 'vorna'
import type { TreeItem } from './treeKeys'

export interface HeadingRow extends TreeItem {
  slug: string
  /** Among all headings of the document. */
  index: number
}

/** Made from the headings' texts alone, so that they outlive edits elsewhere and a change of the tab. */
function keysOf(headings: readonly ITocEntry[]): string[] {
  const taken = new Set<string>()
  return headings.map(({ githubSlug }) => {
    const base = githubSlug || 'heading'
    let key = base
    for (let count = 1; taken.has(key); count++) key = `${base}-${count}`
    taken.add(key)
    return key
  })
}

/** What is to be seen of the headings, from top to bottom. One that skips a level stands right below the one before. */
export function listHeadings(headings: readonly ITocEntry[], collapsed: ReadonlySet<string>): HeadingRow[] {
  const keys = keysOf(headings)
  const open: number[] = []
  const levels = headings.map(({ lvl }) => {
    while (lvl <= (open.at(-1) ?? 0)) open.pop()
    return open.push(lvl)
  })
  /** How many stand beside each other, on each level from the outermost to the present one. */
  const groups: Array<{ count: number }> = []
  let hiddenFrom = Number.POSITIVE_INFINITY
  const rows = headings.flatMap(({ content: name, slug }, index) => {
    const [level = 1, next = 1] = levels.slice(index, index + 2)
    const key = keys[index] ?? ''
    groups.length = Math.min(groups.length, level)
    const group = groups[level - 1] ?? { count: 0 }
    groups[level - 1] = group
    const place = ++group.count
    if (level >= hiddenFrom) return []
    const isExpanded = next > level ? !collapsed.has(key) : undefined
    hiddenFrom = isExpanded === false ? level + 1 : Number.POSITIVE_INFINITY
    return { row: { key, name, slug, index, level, isExpanded, place }, group }
  })
  return rows.map(({ row, group }) => ({ ...row, siblings: group.count }))
}
