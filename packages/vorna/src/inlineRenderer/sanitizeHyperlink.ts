import createPurifier, { type DOMPurify } from 'dompurify'
import { EXPORT_PROFILE } from '../config'

let purifier: DOMPurify | undefined

/** Whether an element may carry an attribute. An instance of its own, since every cleaning changes the shared one's settings. */
export function isSafeAttribute(tagName: string, name: string, value: string): boolean {
  if (!purifier) {
    purifier = createPurifier(window)
    purifier.setConfig(EXPORT_PROFILE)
  }
  return purifier.isValidAttribute(tagName, name, value)
}

/** The link, or nothing when following it could run code. */
export function sanitizeHyperlink(link: string): string {
  return link !== '' && isSafeAttribute('a', 'href', link) ? link : ''
}
