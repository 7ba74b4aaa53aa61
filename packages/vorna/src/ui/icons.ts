import { createElement, type IconNode } from 'lucide'
import { h } from '../inlineRenderer/elements'

/** A tool's picture. Only its shape counts: the style sheets give it the colour of the theme's icons. */
export function drawIcon(icon: IconNode): HTMLElement {
  const shape = h('i', ['icon-inner'], [])
  const address = `data:image/svg+xml,${encodeURIComponent(createElement(icon).outerHTML)}`
  shape.style.background = `url("${address}") 0 0 / 100% no-repeat`
  return h('div', ['icon-wrapper'], [h('i', ['icon'], [shape])])
}
