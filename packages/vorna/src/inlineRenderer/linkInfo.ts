import { CLASS_NAMES } from '../config'
import type { ILinkInfo } from '../events'
import { shownToken } from './shownToken'

/** The rendered links that carry their source. */
export const LINK_SELECTOR = [
  `span.${CLASS_NAMES.VN_LINK}`,
  `a.${CLASS_NAMES.VN_REFERENCE_LINK}`,
  `a.${CLASS_NAMES.VN_RAW_HTML}`,
  `a.${CLASS_NAMES.VN_AUTO_LINK}`,
  `a.${CLASS_NAMES.VN_AUTO_LINK_EXTENSION}`,
].join(',')

/** The rendered link that holds a target. */
export function findLinkWrapper(target: EventTarget | null): HTMLElement | null {
  return target instanceof Element ? target.closest<HTMLElement>(LINK_SELECTOR) : null
}

export function isModifierClick(event: MouseEvent): boolean {
  return event.metaKey || event.ctrlKey
}

/** What a rendered link says of itself; null when it carries no source. */
export function getLinkInfo(element: HTMLElement): ILinkInfo | null {
  const { raw } = element.dataset
  if (raw === undefined) return null
  const address = 'href' in element && typeof element.href === 'string' ? element.href : ''
  return {
    href: element.getAttribute('href') || address || null,
    raw,
    text: element.textContent ?? '',
    range: shownToken(element, (token) => token.raw === raw)?.range ?? null,
  }
}
