import DOMPurify from 'dompurify'
import type { SanitizerProfile } from '../config'
import { escapeHTML } from './text'

/** The tags of "style", "script" and "title" elements become text, so that the elements show instead of vanishing. */
export function escapeInBlockHtml(html: string): string {
  return html.replace(
    /(<(style|script|title)(?=[\s/>])[^<>]*>)([\s\S]*?)(<\/\2(?=[\s/>])[^<>]*>)/gi,
    (_, open: string, _tag: string, content: string, close: string) =>
      `${escapeHTML(open)}${content}${escapeHTML(close)}`,
  )
}

/** Safe markup. With HTML disabled the whole text shows as source. Needs a page. */
export function sanitize(html: string, profile: SanitizerProfile, disableHtml = false): string {
  const source = disableHtml ? escapeHTML(html) : escapeInBlockHtml(html)
  return DOMPurify.sanitize(source, { ...profile, RETURN_TRUSTED_TYPE: false })
}
