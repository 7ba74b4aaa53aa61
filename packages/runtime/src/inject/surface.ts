/** What the layer draws stands beside the page's body, out of reach of its scripts and styles. */
import surfaceCss from './surface.css?inline'

export interface Surface {
  readonly host: HTMLElement
  readonly root: ShadowRoot
}

const surfaces = new Set<HTMLElement>()
let scheme = 'light dark'

export function setScheme(source: 'system' | 'light' | 'dark'): void {
  scheme = source === 'system' ? 'light dark' : source
  for (const host of surfaces) host.style.setProperty('--scheme', scheme)
}

/** The root element may not be there yet when the scripts start. */
export function whenRootExists(then: () => void): void {
  if (document.documentElement) {
    then()
    return
  }
  const observer = new MutationObserver(() => {
    if (!document.documentElement) return
    observer.disconnect()
    then()
  })
  observer.observe(document, { childList: true })
}

export function createSurface(css: string): Surface {
  const host = document.createElement('runtime-surface')
  const root = host.attachShadow({ mode: 'closed' })
  const sheet = new CSSStyleSheet()
  sheet.replaceSync(surfaceCss + css)
  root.adoptedStyleSheets = [sheet]
  host.style.setProperty('--scheme', scheme)
  surfaces.add(host)
  whenRootExists(() => document.documentElement.append(host))
  return { host, root }
}

type Child = Node | string
type Attributes = Record<string, string | boolean>

export function element<K extends keyof HTMLElementTagNameMap>(
  name: K,
  attributes: Attributes,
  ...children: Child[]
): HTMLElementTagNameMap[K] {
  const node = document.createElement(name)
  for (const [key, value] of Object.entries(attributes))
    if (value !== false) node.setAttribute(key, value === true ? '' : value)
  node.append(...children)
  return node
}

export function icon(className: string, path: string, size = 16): SVGSVGElement {
  const svg = document.createElementNS('http://www.w3.org/2000/svg', 'svg')
  svg.setAttribute('class', className)
  svg.setAttribute('viewBox', `0 0 ${size} ${size}`)
  svg.setAttribute('aria-hidden', 'true')
  const shape = document.createElementNS('http://www.w3.org/2000/svg', 'path')
  shape.setAttribute('d', path)
  svg.append(shape)
  return svg
}

/**
 * What a dialog holds. Without the role a screen reader that was reading the page keeps silent when the focus comes here,
 * and goes on to read the dialog as a document, in which letters are commands.
 */
export const controls = (...children: Child[]): HTMLElement =>
  element('div', { class: 'controls', role: 'application' }, ...children)

/**
 * Keeps the mouse on a part of the surface away from the page, and the focus in the page. Pointer events
 * are only stopped: preventing them would cost the mouse events that follow.
 */
export function keepMouse(node: HTMLElement): void {
  for (const type of ['pointerdown', 'pointerup']) node.addEventListener(type, (event) => event.stopPropagation())
  for (const type of ['mousedown', 'mouseup', 'click', 'dblclick', 'auxclick', 'contextmenu'])
    node.addEventListener(type, (event) => {
      event.preventDefault()
      event.stopPropagation()
    })
}

/** "Save &As" is "Save As" with the access key A; "&&" is an ampersand. */
export function readLabel(label: string): { before: string; key: string; after: string } {
  const parts = { before: '', key: '', after: '' }
  for (let at = 0; at < label.length; at++) {
    const isMark = label[at] === '&'
    if (isMark) at++
    const char = label[at] ?? ''
    if (isMark && char !== '&' && !parts.key) parts.key = char
    else parts[parts.key ? 'after' : 'before'] += char
  }
  return parts
}

export function labelNodes(label: string): Child[] {
  const { before, key, after } = readLabel(label)
  return key ? [before, element('u', {}, key), after] : [before]
}
