import DOMPurify from 'dompurify'
import { PREVIEW_PROFILE } from '../config'

/**
 * What a renderer has drawn, without scripts, handlers and script addresses, whatever it let through from the
 * source. Labels may be HTML inside the drawing, and formulas bring their text for screen readers.
 */
export function sanitizeDrawing(markup: string): DocumentFragment {
  const drawing = DOMPurify.sanitize(markup, {
    ADD_TAGS: ['foreignobject', 'semantics', 'annotation'],
    ADD_ATTR: ['dominant-baseline'],
    FORBID_ATTR: PREVIEW_PROFILE.FORBID_ATTR,
    HTML_INTEGRATION_POINTS: { foreignobject: true },
    RETURN_DOM_FRAGMENT: true,
  })
  return drawing ?? document.createDocumentFragment()
}
