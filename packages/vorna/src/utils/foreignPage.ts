/** Pages of others, in a document of their own: nothing of them runs, loads or is shown. */

const FIELDS = 'button, fieldset, img, input, object, output, select, textarea'

/** Whether it only says where links lead, such as to "toString": a page gives no such element for its own property. */
export const isAnchorName = (element: Element, attribute: string): boolean =>
  /^(?:id|name)$/.test(attribute) && !element.matches(`embed, form, iframe, ${FIELDS}`)

/**
 * A form gives its fields in the place of its own properties of their names: whoever walks up from
 * `<form><input name="parentNode">` never arrives.
 */
export function dropMisleadingNames(page: ParentNode): void {
  const form = document.createElement('form')
  for (const field of page.querySelectorAll(FIELDS))
    for (const attribute of ['id', 'name'])
      if ((field.getAttribute(attribute) ?? '') in form) field.removeAttribute(attribute)
}

export function parsePage(html: string): HTMLElement {
  const { body } = new DOMParser().parseFromString(html, 'text/html')
  dropMisleadingNames(body)
  return body
}
