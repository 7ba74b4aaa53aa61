/** What a renderer gives: pieces that stand side by side. Plain strings become text nodes. */
export type Piece = Node | string

type Attributes = Record<string, string | number | undefined>

/** An element of the given classes; attributes without a value are left out. */
export function h(
  tagName: string,
  classes: ReadonlyArray<string | undefined>,
  children: readonly Piece[],
  attributes: Attributes = {},
): HTMLElement {
  const element = document.createElement(tagName)
  let names = ''
  for (const name of classes) if (name) names += names ? ` ${name}` : name
  if (names) element.className = names
  for (const name in attributes) {
    const value = attributes[name]
    if (value !== undefined) element.setAttribute(name, String(value))
  }
  for (const child of children) element.append(child)
  return element
}

/** The nodes of a trusted or sanitised markup. */
export function parseHtml(html: string): DocumentFragment {
  const template = document.createElement('template')
  template.innerHTML = html
  return template.content
}
