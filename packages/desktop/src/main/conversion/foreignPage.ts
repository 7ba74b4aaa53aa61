const BOX = /<input[^>]*\stype="?checkbox[^>]*>/g
const READING = /<(\/?r[ubytp]+)(?:\s[^<>]*)?>/g
const ITEM_END = /<\/li\s*>/gi
const FIRST_IN_LIST = /(<[uo]l(?:\s[^<>]*)?>)(?=\s*(?:[^\s<]|<(?!li\b|[/!]|(?:a|div|script|template)\b)))/gi

/**
 * Pandoc leaves out the boxes of tasks, how words are read, and whatever stands in a list beside its items, be it a whole
 * table. An item without an end goes on up to the next one.
 */
export const readablePage = (page: string): string =>
  page
    .replace(BOX, (box) => (/\schecked/.test(box) ? '&#x2612;' : '&#x2610;'))
    .replace(READING, '&#xfdd0;&lt;$1&gt;&#xfdd1;')
    .replace(ITEM_END, '')
    .replace(FIRST_IN_LIST, '$1<li>')
