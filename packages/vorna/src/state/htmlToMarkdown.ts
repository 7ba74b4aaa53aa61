/*
 * Turns pasted HTML into Markdown with Turndown. `generate` parses a string and hands the page to
 * `convert`, which first reshapes the page itself (lone spaces, depth, code, line breaks) and only
 * then lets the converter walk it with the rules below. Texts pass through `markSigns` on that
 * walk and the whole result through `settleSigns` after it, so the two belong together. Numbered
 * lists share `delimiters`, which relies on lists being visited in document order.
 */
import TurndownService from 'turndown'
import { CLASS_NAMES, type ConverterOptions, HTML_TO_MARKDOWN_OPTIONS } from '../config'
import { writtenAlt, writtenTitle } from '../inlineRenderer/imageSource'
import { replaceWithAll } from '../utils/dom'
import { parsePage } from '../utils/foreignPage'
import { withoutDeepNesting } from './deepHtml'
import { wrapCode } from './htmlCode'
import { addTableRules, isWrittenTable } from './htmlTables'
import { escapeBrackets, formatted, markSigns, settleSigns } from './pageSigns'

/** Written as HTML, which Markdown holds as it is. */
export const DEFAULT_KEEPS = ['u', 'mark', 'ruby', 'rt', 'sub', 'sup', 'kbd'] as const
/** In these, Markdown is read as everywhere. */
const KEPT_TEXTS = ['u', 'mark', 'sub', 'sup', 'kbd']

/**
 * HTML from a paste as Markdown of the engine's dialect. The caller has made the HTML safe; it is only parsed here,
 * never shown. Needs a page.
 */
export class HtmlToMarkdown {
  readonly #options: ConverterOptions

  constructor(options: ConverterOptions = {}) {
    // Later entries win: a caller who passes a `blankReplacement` replaces the one below, and has
    // to turn the elements for line breaks back into breaks as well.
    this.#options = { ...HTML_TO_MARKDOWN_OPTIONS, blankReplacement, ...options }
  }

  /**
   * Nesting is cut while the HTML is still a string, before a parser has to build a tree from it.
   */
  generate(html: string): string {
    return this.convert(parsePage(withoutDeepNesting(html)))
  }

  /** Changes the page on the way. */
  convert(body: HTMLElement): string {
    const converter = new TurndownService(this.#options)
    usePluginsAddRules(converter)
    // The converter counts an element with nothing but white space in it as blank and asks
    // `blankReplacement` instead of a rule. As plain text the space survives, and `normalize` then
    // joins it with its neighbours: `a`, the space and `b` become one text.
    for (const span of body.querySelectorAll('span')) if (isSpace(span)) span.replaceWith('\u00a0')
    body.normalize()
    flatten(body)
    // A written table is a `pre` too, but it holds finished Markdown, which would otherwise end up
    // as a block of code.
    for (const pre of body.querySelectorAll('pre')) if (!isWrittenTable(pre)) wrapCode(pre)
    turnSoftBreakToSpan(body)
    return settleSigns(converter.turndown(body))
  }
}

/**
 * A span with attributes is left alone, since its style may still matter to the rules.
 */
const isSpace = ({ attributes, firstElementChild, textContent }: HTMLSpanElement) =>
  attributes.length === 0 && !firstElementChild && textContent === '\u00a0'

const MAX_DEPTH = 100

/** The converter looks at all of an element's content at each level of it, so what lies deeper becomes text. */
function flatten(body: HTMLElement): void {
  // The selector meets just the elements at level 101. None of them contains another, so emptying
  // one leaves the rest of the list valid.
  for (const element of body.querySelectorAll(`:scope${' > *'.repeat(MAX_DEPTH + 1)}`))
    element.replaceChildren(element.textContent ?? '')
}

/**
 * Asked for each element that the converter finds blank. The classes come first, since elements
 * for line breaks are empty on purpose; what remains gets a blank line if it is a block and
 * nothing otherwise.
 */
function blankReplacement(_content: string, node: HTMLElement): string {
  if (node.classList.contains(CLASS_NAMES.VN_SOFT_LINE_BREAK)) return '\n'
  if (node.classList.contains(CLASS_NAMES.VN_HARD_LINE_BREAK)) return '  \n'
  if (node.classList.contains(CLASS_NAMES.VN_HARD_LINE_BREAK_SPACE)) return ''
  return 'isBlock' in node && node.isBlock ? '\n\n' : ''
}

/**
 * The converter folds white space, line breaks included. Those inside a text survive as empty elements, which
 * `blankReplacement` turns back.
 */
function turnSoftBreakToSpan(body: HTMLElement): void {
  // The texts are gathered before any is replaced, because the walker would lose its place if its
  // current node left the page. A line break at either end of a text does not count and is folded
  // as usual.
  const texts = body.ownerDocument.createTreeWalker(body, NodeFilter.SHOW_TEXT)
  const broken: Text[] = []
  while (texts.nextNode()) {
    const text = texts.currentNode as Text
    if (text.data.trim().includes('\n') && !text.parentElement?.closest('pre, code')) broken.push(text)
  }
  for (const text of broken) replaceWithAll(text, withSoftBreaks(text.data, body.ownerDocument))
}

function withSoftBreaks(text: string, document: Document): Array<string | Element> {
  // White space at both ends is kept for the converter to fold; blanks around an inner break are
  // dropped. ` a \n  b ` gives ` a`, a break and `b `.
  const [, start = '', inner = '', end = ''] = /^(\s*)([\s\S]*?)(\s*)$/.exec(text) ?? []
  const lines = inner.split(/[ \t]*\n[ \t]*/)
  return lines.flatMap((line, index) => {
    const first = index === 0 ? start + line : line
    if (index === lines.length - 1) return [first + end]
    const lineBreak = document.createElement('span')
    lineBreak.className = CLASS_NAMES.VN_SOFT_LINE_BREAK
    return [first, lineBreak]
  })
}

// ---------------------------------------------------------------------------------------------
// Inline styles, which override what an element's name says: word processors write plain text in "b" elements.

const weightOf = (node: Element) => (node instanceof HTMLElement ? node.style.fontWeight.trim().toLowerCase() : '')
const styleOf = (node: Element) => (node instanceof HTMLElement ? node.style.fontStyle.trim().toLowerCase() : '')

/**
 * A weight in words gives `NaN` and a missing one 0, so neither passes the comparison: `600` is
 * strong, `500` and `normal` are not.
 */
const hasStrongFontWeight = (node: Element) => /^bold(?:er)?$/.test(weightOf(node)) || Number(weightOf(node)) >= 600
const hasNonStrongFontWeight = (node: Element) => weightOf(node) !== '' && !hasStrongFontWeight(node)
const hasItalicStyle = (node: Element) => /^(?:italic|oblique)/.test(styleOf(node))

/**
 * Climbs from one ancestor with such a name to the next until one counts. A `b` whose style takes
 * its weight away is passed over, and a `strong` further out can still be found.
 */
function hasAncestor(node: Element, names: string, counts: (ancestor: Element) => boolean): boolean {
  let ancestor = node.parentElement?.closest(names)
  while (ancestor && !counts(ancestor)) ancestor = ancestor.parentElement?.closest(names)
  return !!ancestor
}
/**
 * A style adds a mark only where no element around it has given the same one. Bold and italic text
 * inside a `strong` becomes `**a *x***`, with no second pair of stars.
 */
const givesStrong = (node: Element) =>
  hasStrongFontWeight(node) && !hasAncestor(node, 'b, strong', (ancestor) => !hasNonStrongFontWeight(ancestor))
const givesEmphasis = (node: Element) =>
  hasItalicStyle(node) && !hasAncestor(node, 'i, em', (ancestor) => styleOf(ancestor) !== 'normal')
const isStrong = (node: Element) => (node.matches('b, strong') ? !hasNonStrongFontWeight(node) : givesStrong(node))
const isEmphasis = (node: Element) => (node.matches('i, em') ? styleOf(node) !== 'normal' : givesEmphasis(node))

// ---------------------------------------------------------------------------------------------
// Rules. One that is added later is asked first.

const isCheckbox = (node: Element): node is HTMLInputElement =>
  node instanceof HTMLInputElement && node.type === 'checkbox' && /^(?:p|li)$/.test(node.parentElement?.localName ?? '')

function usePluginsAddRules(converter: TurndownService): void {
  // The converter calls this for text outside code, so code keeps its signs as they are.
  converter.escape = markSigns
  converter.keep([...DEFAULT_KEEPS])
  addTableRules(converter)

  converter.addRule('strikethrough', {
    filter: (node) => /^(?:del|s|strike)$/.test(node.localName),
    replacement: (content) => formatted('del', content),
  })
  converter.addRule('emphasis', {
    filter: (node) => /^(?:b|strong|i|em|span)$/.test(node.localName),
    // Both marks can come from one element: emphasis goes inside and strong around it, `***x***`.
    // A span with neither style leaves only its content.
    replacement: (content, node) => {
      const emphasised = isEmphasis(node) ? formatted('em', content) : content
      return isStrong(node) ? formatted('strong', emphasised) : emphasised
    },
  })
  // Rules are asked before the list given to `keep`. The text in these tags is therefore converted
  // and their attributes are dropped, while `ruby` and `rt` fall through to `keep` and stay HTML.
  converter.addRule('kept', {
    filter: (node) => KEPT_TEXTS.includes(node.localName),
    replacement: (content, { localName }) => `<${localName}>${content}</${localName}>`,
  })
  converter.addRule('link', {
    filter: (node) => node.matches('a[href]:not([href=""])'),
    replacement: (content, node) => `[${escapeBrackets(content)}]${targetOf(node, 'href')}`,
  })
  converter.addRule('picture', {
    filter: (node) => node.matches('img[src]:not([src=""])'),
    replacement: (_content, node) => `![${writtenAlt(node.getAttribute('alt') ?? '')}]${targetOf(node, 'src')}`,
  })
  converter.addRule('heading', { filter: ['h1', 'h2', 'h3', 'h4', 'h5', 'h6'], replacement: heading })
  converter.addRule('taskListItems', {
    filter: isCheckbox,
    replacement: (_content, node) => (node instanceof HTMLInputElement && node.checked ? '[x] ' : '[ ] '),
  })
  converter.addRule('paragraph', {
    filter: 'p',
    // A paragraph whose first element is a box gets no blank line before it, and a line break
    // after the box is folded, so that the box and its text share a line.
    replacement: (content, node) =>
      node.firstElementChild?.localName === 'input' ? `${content.replace(/\]\s+\n/, '] ')}\n\n` : `\n\n${content}\n\n`,
  })
  // Concerns only a list that ends its item: the converter's own rule puts a single line break
  // before such a list, but a blank line before one with more after it.
  converter.addRule('countedOn', {
    filter: (node) =>
      node instanceof HTMLOListElement &&
      node.start !== 1 &&
      node.parentElement?.localName === 'li' &&
      !node.nextElementSibling,
    // Right under a text, Markdown takes only a list that starts at one.
    replacement: (content) => `\n\n${content}`,
  })
  converter.addRule('listItem', { filter: 'li', replacement: listItem })
  converter.addRule('footnote', {
    filter: (node) => node.matches('div.footnote-block'),
    // Later lines of a note need four blanks to stay part of it. Of several line breaks in a row
    // only the last is indented, so blank lines stay empty.
    replacement: (content) => `\n\n${content.trim().replace(/\n(?!\n)/g, '\n    ')}\n\n`,
  })
  converter.addRule('multiplemath', {
    filter: (node) => node.localName === 'pre' && node.classList.contains('multiple-math'),
    replacement: (_content, node) => `\n\n$$\n${node.textContent}\n$$\n\n`,
  })
}

/**
 * An address with a blank goes in angle brackets: `a b(1)` becomes `(<a b\(1\)>)`. A blank line
 * would end the title, so a line break swallows all white space after it.
 */
function targetOf(node: Element, attribute: 'href' | 'src'): string {
  const address = node.getAttribute(attribute)?.replace(/[<>()]/g, '\\$&') ?? ''
  const title = node.getAttribute('title')?.replace(/\n\s*/g, '\n')
  return `(${address.includes(' ') ? `<${address}>` : address}${title ? ` ${writtenTitle(title)}` : ''})`
}

function heading(content: string, node: HTMLElement, { headingStyle }: ConverterOptions): string {
  const level = Number(node.localName.slice(1))
  // Only the first two levels can be underlined, and only that form holds several lines. The
  // underline is as long as the widest line: `abcd` above `ab` gets four signs.
  if (level < 3 && (headingStyle === 'setext' || content.includes('\n'))) {
    const width = content.split('\n').reduce((widest, { length }) => Math.max(widest, length), 0)
    return `\n\n${content}\n${(level === 1 ? '=' : '-').repeat(width)}\n\n`
  }
  return `\n\n${'#'.repeat(level)} ${content.replace(/\n+/, '')}\n\n`
}

/**
 * Filled by the first item of a list and read by its other items and by the list after it. Being
 * weak, it lets go of the elements along with their page.
 */
const delimiters = new WeakMap<Element, string>()

/** Two lists below each other would be one. */
function delimiterOf(list: Element): string {
  const known = delimiters.get(list)
  if (known) return known
  const before = list.previousElementSibling
  // Neighbours alternate: `.`, then `)`, then `.` again.
  const delimiter = before?.localName === 'ol' && delimiters.get(before) === '.' ? ')' : '.'
  delimiters.set(list, delimiter)
  return delimiter
}

function listItem(content: string, node: HTMLElement, { bulletListMarker }: ConverterOptions): string {
  const list = node.parentElement
  let prefix = `${bulletListMarker} `
  // Markdown counts from 0 at least.
  if (list instanceof HTMLOListElement) {
    // The number is the start plus the position among the children: the second item of a list from
    // 3 is `4.`, and a start of -2 counts from 0.
    prefix = `${Math.max(list.start, 0) + [...list.children].indexOf(node)}${delimiterOf(list)} `
  }
  // A box in a nested item has a nearer `li` and does not make this one a task.
  const isTask = [...node.querySelectorAll('input')].some((input) => isCheckbox(input) && input.closest('li') === node)
  // Lines after the first are indented by the width of the prefix, two for `- ` and four for `10.
  // `, which keeps nested blocks inside the item.
  const text = content.replace(/^\n+|\n+$/g, '').replace(/\n(?!\n)/g, `\n${' '.repeat(prefix.length)}`)
  // An item that ends in a paragraph belongs to a loose list; one that ends in a list of its own says nothing of it.
  const isLoose = content.endsWith('\n') && !/^[uo]l$/.test(node.lastElementChild?.localName ?? '')
  const end = (isLoose ? '\n' : '') + (node.nextSibling ? '\n' : '')
  return prefix + (isTask ? normalizeTaskMarkerSpacing(text) : text) + end
}

function normalizeTaskMarkerSpacing(text: string): string {
  // `[X]` and a run of blanks after it become `[x]` and one blank.
  return text.replace(/^(\[[ x]\])[ \t\u00a0]+/i, (_, marker: string) => `${marker.toLowerCase()} `)
}
