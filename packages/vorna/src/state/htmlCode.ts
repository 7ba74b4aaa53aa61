/** Code as pages and editors show it: with colours, line numbers, one element a line, in tables. */

const BLOCKS = /^(?:div|p|li|tr|table|tbody|ol|ul|section|pre)$/

/** As it is shown, each block on lines of its own. */
function textOf(root: Node): string {
  const parts: string[] = []
  let isAtStart = true
  const write = (text: string) => {
    if (text) isAtStart = text.endsWith('\n')
    parts.push(text)
  }
  const visit = (node: Node) => {
    if (node instanceof Text) write(node.data)
    else if (node.nodeName === 'BR') write('\n')
    else if (BLOCKS.test(node.nodeName.toLowerCase())) {
      if (!isAtStart) write('\n')
      const { length } = parts
      node.childNodes.forEach(visit)
      if (!isAtStart || parts.length === length) write('\n')
    } else node.childNodes.forEach(visit)
  }
  root.childNodes.forEach(visit)
  return parts.join('')
}

const NUMBERS = /(?:^|[\s_-])(?:ln|lnt|gutter|linenos?|line-?numbers?)(?:$|[\s_-])/i
const LANGUAGE =
  /(?:^|[\s:])(?:language-|lang-|highlight-(?:source-|text-)?|brush:\s*|(?:sourceCode|hljs)\s+(?!lang))([a-z][\w+#-]*)/i
const NO_LANGUAGE = /^(?:default|none|plain|plaintext|text|txt|notranslate)$/i

/** What the nearest element says of it. */
function languageOf(element: Element | null): string {
  for (let depth = 0; element && depth < 5; depth++, element = element.parentElement) {
    const language = LANGUAGE.exec(element.className.toString())?.[1]
    if (language) return NO_LANGUAGE.test(language) ? '' : language
  }
  return ''
}

function createCode(document: Document, text: string, language: string): HTMLPreElement {
  const pre = document.createElement('pre')
  const code = document.createElement('code')
  if (language) code.className = `language-${language}`
  // Pages indent code with blanks that compilers refuse.
  code.textContent = text.replace(/^\n|\n+$/g, '').replaceAll('\u00a0', ' ')
  pre.append(code)
  return pre
}

/** The converter knows code by a "code" element that is the first thing in a "pre". Many pages write none. */
export function wrapCode(pre: HTMLPreElement): void {
  if (pre.classList.contains('multiple-math')) return
  for (const element of pre.querySelectorAll('[class]')) {
    if (NUMBERS.test(element.className.toString()) && /^[\d\s]*$/.test(element.textContent)) element.remove()
  }
  const codes = pre.querySelectorAll('code')
  // What stands beside a single one is a title or a button.
  const [only] = codes.length === 1 ? codes : []
  pre.replaceChildren(...createCode(pre.ownerDocument, textOf(only ?? pre), languageOf(only ?? pre)).childNodes)
}

/** One row a line, or all lines in one cell, beside their numbers or the marks of a comparison. */
function wrapListing(table: HTMLTableElement): void {
  const rows = [...table.rows]
  const isListing = rows.every(({ cells }) => {
    const code = cells[cells.length - 1]
    return (
      code &&
      cells.length > 1 &&
      /(?:^|[\s_-])code(?:$|[\s_-])/.test(code.className) &&
      [...cells].slice(0, -1).every((cell) => /^[\d\s+-]*$/.test(cell.textContent))
    )
  })
  if (!isListing || rows.length === 0) return
  const lines = rows.map(({ cells }) => {
    const cell = cells[cells.length - 1]
    return cell ? textOf(cell.querySelector('pre') ?? cell).replace(/\n$/, '') : ''
  })
  table.replaceWith(createCode(table.ownerDocument, lines.join('\n'), languageOf(table)))
}

/** Several lines that are all of their paragraph. */
function wrapLines(code: Element): void {
  const text = code.closest('pre') ? '' : textOf(code)
  if (!text.trim().includes('\n')) return
  const paragraph = code.closest('p, div, li, td, body')
  if (paragraph?.textContent.trim() === code.textContent.trim())
    code.replaceWith(createCode(code.ownerDocument, text, languageOf(code)))
}

const MONOSPACED = /mono|consolas|courier|menlo|monaco|fira code|source code/i

const isCodeStyled = (element: HTMLElement) =>
  /^(?:pre|break-spaces)/.test(element.style.whiteSpace) && MONOSPACED.test(element.style.fontFamily)

/** Lines that only their looks tell from prose. A single one is a word or two out of some code. */
function wrapStyled(element: HTMLElement): void {
  if (!element.isConnected || element.closest('pre, code, td')) return
  const lines = [element]
  for (let next = element.nextElementSibling; element.localName !== 'span' && next; next = next.nextElementSibling) {
    if (!(next instanceof HTMLElement) || !isCodeStyled(next)) break
    lines.push(next)
  }
  const text = lines.map((line) => textOf(line).replace(/\n$/, '')).join('\n')
  if (!text.trim().includes('\n')) return
  element.replaceWith(createCode(element.ownerDocument, text, languageOf(element)))
  for (const line of lines) line.remove()
}

/** The language, written above the code for readers. A heading is one of the text. */
function removeLabel({ firstElementChild, previousElementSibling: label }: HTMLPreElement): void {
  const language = firstElementChild?.className.replace('language-', '')
  if (language && !label?.matches('h1, h2, h3, h4, h5, h6, p') && label?.textContent.trim().toLowerCase() === language)
    label.remove()
}

/** Every piece of code in the body becomes a "pre" with a "code" in it, its language in the class. */
export function gatherCode(body: HTMLElement): void {
  for (const table of body.querySelectorAll('table')) wrapListing(table)
  for (const pre of body.querySelectorAll('pre')) {
    wrapCode(pre)
    removeLabel(pre)
  }
  for (const code of body.querySelectorAll('code')) wrapLines(code)
  for (const element of body.querySelectorAll<HTMLElement>('[style*="white-space"]'))
    if (isCodeStyled(element)) wrapStyled(element)
}
