/** Pages of others, in a document of their own: nothing of them runs, loads or is shown. */

const FIELDS = 'button, embed, fieldset, iframe, img, input, object, output, select, textarea'

/**
 * A form gives its fields, and a document its forms and pictures, in the place of its own properties of their names:
 * whoever walks up from `<form><input name="parentNode">` never arrives.
 */
export function dropMisleadingNames(page: ParentNode): void {
  const form = document.createElement('form')
  // Forms come last, when they can be asked.
  for (const selector of [FIELDS, 'form'])
    for (const element of page.querySelectorAll(selector))
      for (const attribute of ['id', 'name']) {
        const name = element.getAttribute(attribute)
        if (name !== null && (name in form || name in document)) element.removeAttribute(attribute)
      }
}

export const bodyOf = (page: Document): HTMLElement => Reflect.get(Document.prototype, 'body', page)

export function parsePage(html: string): HTMLElement {
  const body = bodyOf(new DOMParser().parseFromString(html, 'text/html'))
  dropMisleadingNames(body)
  return body
}
