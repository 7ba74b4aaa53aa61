/** Animations that drawings bring with them. Their names count in the whole page. */
const ANIMATIONS = ['edge-animation-frame', 'dash']

/** A style sheet applies to the whole page. That of a drawing is left what applies inside it. */
export function confineSheets(drawing: DocumentFragment): DocumentFragment {
  for (const element of drawing.querySelectorAll('style')) {
    const owner = element.closest('svg[id^="mermaid-"]')
    const sheet = new CSSStyleSheet()
    sheet.replaceSync(element.textContent)
    const rules = [...sheet.cssRules].filter((rule) => owner && staysInside(rule, `#${CSS.escape(owner.id)}`))
    element.textContent = rules.map((rule) => rule.cssText).join('\n')
  }
  return drawing
}

function staysInside(rule: CSSRule, owner: string): boolean {
  if (rule instanceof CSSKeyframesRule) return ANIMATIONS.includes(rule.name)
  if (!(rule instanceof CSSStyleRule) || rule.cssRules.length > 0) return false
  // A comma within a selector ends a part, too: what that leaves out no drawing needs.
  const parts = rule.selectorText.split(',').map((part) => part.trim())
  return parts.every((part) => part.startsWith(owner) && !/^[\w-]/.test(part.slice(owner.length)))
}
