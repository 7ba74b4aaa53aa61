const BOX = /<input[^>]*\stype="?checkbox[^>]*>/g
const READING = /<(\/?r[ubytp]+)(?:\s[^<>]*)?>/g
const ITEM_END = /<\/li\s*>/gi
const FIRST_IN_LIST = /(<[uo]l(?:\s[^<>]*)?>)(?=\s*(?:[^\s<]|<(?!li\b|[/!]|(?:a|div|script|template)\b)))/gi
const BESIDE_TERMS = /(<dl(?:\s[^<>]*)?>|<\/d[dt]\s*>)(?=\s*(?:[^\s<]|<(?!d[dt]\b|[/!]|(?:div|script|template)\b)))/gi
const TYPED = /<textarea(?:\s[^<>]*)?>((?:(?!<\/?textarea\b)[\s\S])*)/gi

/**
 * Pandoc leaves out the boxes of tasks, what is typed in a field, how words are read, and whatever stands in a list beside
 * its items, be it a whole table. An item without an end goes on up to the next one.
 */
export const readablePage = (page: string): string =>
  page
    .replace(BOX, (box) => (/\schecked/.test(box) ? '&#x2612;' : '&#x2610;'))
    .replace(READING, '&#xfdd0;&lt;$1&gt;&#xfdd1;')
    .replace(ITEM_END, '')
    .replace(FIRST_IN_LIST, '$1<li>')
    .replace(BESIDE_TERMS, '$1<dd>')
    .replace(TYPED, (_, text: string) => (text.trim() ? `<pre>${text.replaceAll('<', '&lt;')}</pre>` : ''))
