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
  let empty: IListToken | undefined
  for (const token of tokens) {
    if (token.type === 'list') {
      for (const item of token.items) item.tokens = readEmptyItems(item.tokens, true)
      const before = result.findLast(({ type }) => type !== 'space')
      if (empty && before === empty && markerOf(empty) === markerOf(token)) {
        for (const item of token.items) empty.items.push(item)
        empty.loose ||= token.loose
        empty.raw += token.raw
        continue
      }
    } else if (isHolder(token)) {
      token.tokens = readEmptyItems(token.tokens, isInItem)
    }
    result.push(token)
    if (isInItem && (token.type === 'text' || token.type === 'paragraph')) {
      const start = startOfEmptyItems(token.text)
      if (start === token.text.length) continue
      const lines = token.raw.split(/(?<=\n)/)
      const markers = token.text.slice(start + 1).split('\n')
      token.text = token.text.slice(0, start)
      token.raw = lines.slice(0, -markers.length).join('')
      for (const raw of lines.slice(-markers.length)) empty = addEmptyItem(result, raw)
    }
  }
  return result
}

function markerOf({ items }: IListToken): string | undefined {
  return items[0]?.raw.trimStart()[0]
}

function addEmptyItem(tokens: BlockToken[], raw: string): IListToken {
  const item: IListItemToken = { type: 'list_item', raw, task: false, loose: false, text: '', tokens: [] }
  let list = tokens.at(-1)
  if (list?.type !== 'list' || markerOf(list) !== raw.trim()) {
    list = { type: 'list', raw: '', ordered: false, start: '', loose: false, items: [] }
    tokens.push(list)
  }
  list.items.push(item)
  list.raw += raw
  return list
}
