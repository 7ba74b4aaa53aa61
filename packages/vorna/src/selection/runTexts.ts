/** What the runs of a long text, or the lines of code, hold: one key asks for it several times, and changes one of hundreds. */
const texts = new WeakMap<Node, string>()
let observer: MutationObserver | null = null

function forget(changes: readonly MutationRecord[]) {
  for (const { target } of changes) {
    const run = (target instanceof Element ? target : target.parentElement)?.closest('.vn-run, .vn-code-lines')
    if (run) texts.delete(run)
  }
}

export const isRun = (node: Node | null): node is HTMLElement =>
  node instanceof HTMLElement && /^vn-(?:run|code-lines)\b/.test(node.className)

export function textOfRun(run: HTMLElement, read: () => string): string {
  observer ??= new MutationObserver(forget)
  forget(observer.takeRecords())
  const known = texts.get(run)
  if (known !== undefined) return known
  observer.observe(run, { childList: true, characterData: true, subtree: true, attributeFilter: ['data-raw'] })
  const text = read()
  texts.set(run, text)
  return text
}
