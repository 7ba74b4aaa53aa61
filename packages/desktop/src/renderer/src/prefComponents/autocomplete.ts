import type { VNode } from 'vue'

/** For `@vue:mounted` of the kit's field with suggestions: it names a chosen one before there is any. */
export function nameNoSuggestion({ el }: VNode): void {
  // The field begins with a mark of the framework, not with its element.
  if (el instanceof Node) el.parentElement?.querySelector('[role=textbox]')?.removeAttribute('aria-activedescendant')
}
