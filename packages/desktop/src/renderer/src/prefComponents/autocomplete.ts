import type { VNode } from 'vue'

/** For `@vue:mounted` of the kit's field with suggestions: it names a chosen one before there is any. */
export function nameNoSuggestion({ el }: VNode): void {
  if (el instanceof Element) el.querySelector('input')?.removeAttribute('aria-activedescendant')
}
