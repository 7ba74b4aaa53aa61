import type { ITocEntry } from 'vorna'

/** One heading in the nested table of contents. The hidden root has no level. */
export class Node {
  readonly children: Node[] = []

  constructor(
    readonly parent: Node | null,
    readonly lvl: number | null,
    readonly label: string | null,
    readonly slug: string | null,
    readonly githubSlug: string | null,
  ) {}

  addChild(node: Node): void {
    this.children.push(node)
  }
}

/** The node under which a heading goes: levels that are skipped nest directly. */
function findParent(entry: Pick<ITocEntry, 'lvl'>, lastNode: Node | null, root: Node): Node {
  let node = lastNode
  while (node?.lvl != null && entry.lvl != null) {
    if (entry.lvl > node.lvl) return node
    if (entry.lvl === node.lvl) return node.parent ?? root
    node = node.parent
  }
  return root
}

export function listToTree(entries: readonly ITocEntry[]): Node[] {
  const root = new Node(null, null, null, null, null)
  let last: Node | null = null
  for (const entry of entries) {
    const parent = findParent(entry, last, root)
    last = new Node(parent, entry.lvl, entry.content, entry.slug, entry.githubSlug)
    parent.addChild(last)
  }
  return root.children
}

export interface KeyedNode {
  /** Made from the headings' texts alone, so that it outlives edits elsewhere and a change of the tab. */
  key: string
  label: string
  slug: string | null
  children: KeyedNode[]
}

export function deriveKeyedToc(nodes: readonly Node[]): KeyedNode[] {
  const taken = new Set<string>()
  const counts = new Map<string, number>()
  const keyOf = (slug: string | null): string => {
    const base = slug || 'heading'
    let count = counts.get(base) ?? 0
    // Another heading may be called what a repeated one gets.
    while (taken.has(count === 0 ? base : `${base}-${count}`)) count++
    const key = count === 0 ? base : `${base}-${count}`
    counts.set(base, count + 1)
    taken.add(key)
    return key
  }
  const derive = ({ label, slug, githubSlug, children }: Node): KeyedNode => ({
    key: keyOf(githubSlug),
    label: label ?? '',
    slug,
    children: children.map(derive),
  })
  return nodes.map(derive)
}
