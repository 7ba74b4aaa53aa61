const BOX = /<input[^>]*\stype="?checkbox[^>]*>/g
const READING = /<(\/?r[ubytp]+)(?:\s[^<>]*)?>/g
const ITEM_END = /<\/li\s*>/gi
const FIRST_IN_LIST = /(<[uo]l(?:\s[^<>]*)?>)(?=\s*(?:[^\s<]|<(?!li\b|[/!]|(?:a|div|script|template)\b)))/gi
const BESIDE_TERMS = /(<dl(?:\s[^<>]*)?>|<\/d[dt]\s*>)(?=\s*(?:[^\s<]|<(?!d[dt]\b|[/!]|(?:div|script|template)\b)))/gi
const TYPED = /<textarea(?:\s[^<>]*)?>((?:(?!<\/?textarea\b)[\s\S])*)/gi

const PART_OF_TABLE = /<(\/?)(table|tr|t[dh])(?=[\s>])[^<>]*>/gi
/** Of columns that one cell fills. Whoever asks for more wants to fill the memory. */
const MOST_COLUMNS = 50

/** Below a cell of several rows stand empty ones. Pandoc has no room for them, and drops the last cells of such a row. */
function fillRows(page: string): string {
  const tables: Array<{ column: number; rowsBelow: number[] }> = []
  return page.replace(PART_OF_TABLE, (tag: string, end: string, name: string) => {
    const isTable = name.toLowerCase() === 'table'
    if (isTable && end) tables.pop()
    else if (isTable) tables.push({ column: 0, rowsBelow: [] })
    const table = tables.at(-1)
    if (!table || end || isTable) return tag
    const { rowsBelow } = table
    if (name.toLowerCase() === 'tr') {
      for (let column = table.column; column < rowsBelow.length; column++)
        rowsBelow[column] = (rowsBelow[column] ?? 0) - 1
      table.column = 0
      return tag
    }
    const span = (kind: string) => Number(new RegExp(`\\s${kind}span=["']?(\\d+)`, 'i').exec(tag)?.[1] ?? 1)
    let empty = ''
    for (let rows = rowsBelow[table.column] ?? 0; rows > 0; rows = rowsBelow[table.column] ?? 0) {
      rowsBelow[table.column++] = rows - 1
      empty += '<td></td>'
    }
    for (let left = Math.min(span('col'), MOST_COLUMNS); left > 0; left--) rowsBelow[table.column++] = span('row') - 1
    return empty + tag.replace(/\srowspan=["']?\d+["']?/i, '')
  })
}

/**
 * Pandoc leaves out the boxes of tasks, what is typed in a field, how words are read, and whatever stands in a list beside
 * its items, be it a whole table. An item without an end goes on up to the next one.
 */
export const readablePage = (page: string): string =>
  fillRows(page)
    .replace(BOX, (box) => (/\schecked/.test(box) ? '&#x2612;' : '&#x2610;'))
    .replace(READING, '&#xfdd0;&lt;$1&gt;&#xfdd1;')
    .replace(ITEM_END, '')
    .replace(FIRST_IN_LIST, '$1<li>')
    .replace(BESIDE_TERMS, '$1<dd>')
    .replace(TYPED, (_, text: string) => (text.trim() ? `<pre>${text.replaceAll('<', '&lt;')}</pre>` : ''))
