import { type BlockToken, type IListItemToken, type IListToken, isHolder } from './tokens'

/** Where the lines of lone markers at the end of a text begin. The first line is never one. */
function startOfEmptyItems(text: string): number {
  let start = text.length
  for (let newline = text.lastIndexOf('\n'); newline >= 0; newline = text.lastIndexOf('\n', newline - 1)) {
    if (!/^ {0,3}[*+][ \t]*$/.test(text.slice(newline + 1, start))) break
    start = newline
    if (newline === 0) break
  }
  return start
}

/**
 * In a tight list item, an empty nested list stands right under the item's text: "- a", and under the "a" a lone
 * "*". That is how it looks while somebody types a nested list, and it must survive a change to the source view and
 * back. Elsewhere such a line is text, so this happens in items only.
 */
export function readEmptyItems(tokens: readonly BlockToken[], isInItem = false): BlockToken[] {
  const result: BlockToken[] = []
  for (const token of tokens) {
    if (token.type === 'list') {
      for (const item of token.items) item.tokens = readEmptyItems(item.tokens, true)
      const before = result.findLast(({ type }) => type !== 'space')
      if (before?.type === 'list' && before.raw === '' && markerOf(before) === markerOf(token)) {
        for (const item of token.items) before.items.push(item)
        before.loose ||= token.loose
        continue
      }
    } else if (isHolder(token)) {
      token.tokens = readEmptyItems(token.tokens, isInItem)
    }
    result.push(token)
    if (isInItem && (token.type === 'text' || token.type === 'paragraph')) {
      const start = startOfEmptyItems(token.text)
      if (start === token.text.length) continue
      for (const line of token.text.slice(start + 1).split('\n')) addEmptyItem(result, line.trim())
      token.text = token.text.slice(0, start)
    }
  }
  return result
}

function markerOf({ items }: IListToken): string | undefined {
  return items[0]?.raw.trimStart()[0]
}

function addEmptyItem(tokens: BlockToken[], marker: string): void {
  const item: IListItemToken = { type: 'list_item', raw: marker, task: false, loose: false, text: '', tokens: [] }
  const list = tokens.at(-1)
  if (list?.type === 'list' && markerOf(list) === marker) list.items.push(item)
  else tokens.push({ type: 'list', raw: '', ordered: false, start: '', loose: false, items: [item] })
}
