import type { VNode } from 'vue'

/**
 * For `@vue:mounted` and `@vue:updated` of the kit's field with suggestions: its frame is a control too, and has no
 * name; and the field names a chosen suggestion before there is any.
 */
export function nameSuggestions({ el, props }: VNode): void {
  // The field begins with a mark of the framework, not with its element.
  const row = el instanceof Node ? el.parentElement : null
  row?.querySelector('[role=combobox]')?.setAttribute('aria-label', props?.['aria-label'])
  row?.querySelector('[aria-activedescendant$="item--1"]')?.removeAttribute('aria-activedescendant')
}
