import { nextTask } from '../utils/nextTask'

/** Elements that are worked on in one go: some dozen milliseconds. */
const PIECE = 500

const WRAPPER = /^(?:DIV|ARTICLE|MAIN|SECTION)$/

/** Shows nothing between two blocks. */
export const isBlank = (node: Node): node is ChildNode & CharacterData =>
  node instanceof Comment || (node instanceof Text && !node.data.trim())

export const startsBlock = ({ nodeName }: Node): boolean =>
  /^(?:P|DIV|H[1-6]|[UOD]L|TABLE|BLOCKQUOTE|PRE|HR|SECTION|ARTICLE)$/.test(nodeName)

/** Takes a page apart, between two blocks each time. What stands around all of them says nothing of itself. */
export function* pagePieces(body: HTMLElement, size = PIECE): Generator<HTMLElement> {
  let holder: Element = body
  for (;;) {
    const [only, ...others] = [...holder.childNodes].filter((node) => !isBlank(node))
    if (others.length > 0 || !(only instanceof Element) || !WRAPPER.test(only.nodeName)) break
    holder = only
  }
  while (holder.firstChild) {
    const piece = body.cloneNode() as HTMLElement
    let count = 0
    let isEnd = false
    while (holder.firstChild && !(count >= size && isEnd && startsBlock(holder.firstChild))) {
      const node = holder.firstChild
      if (node instanceof Element) count += 1 + node.querySelectorAll('*').length
      if (!isBlank(node)) isEnd = startsBlock(node)
      piece.append(node)
    }
    yield piece
  }
}

/** The window gets its turn between the pieces of a long page. */
export async function mapPieces<Result>(body: HTMLElement, work: (piece: HTMLElement) => Result): Promise<Result[]> {
  const results: Result[] = []
  for (const piece of pagePieces(body)) {
    results.push(work(piece))
    await nextTask()
  }
  return results
}
