/** Arrows, ticks and Greek letters that word processors write as others, in a font that draws them. */

const pair = (letters: string, signs: string): ReadonlyMap<string, string> => {
  // Spreading splits by code point, so a sign made of two UTF-16 units, such as 😐, still counts as
  // one. Letters and signs pair up by position, so both strings must be changed together.
  const drawn = [...signs]
  return new Map(Array.from(letters, (letter, index) => [letter, drawn[index] ?? letter]))
}

const FONTS: Readonly<Record<string, ReadonlyMap<string, string>>> = {
  wingdings: pair('àßáâóèðïJKLüûþýoq¨nlm§Øv«F*(', '→←↑↓↔➔⇨⇦☺😐☹✔✘☑☒☐❑◻■●❍▪➢❖★☞✉✆'),
  symbol: pair(
    'abcdefghijklmnopqrstuvwxyzABCDEFGHIJKLMNOPQRSTUVWXYZ£¥«¬®³´µ¶·¹º»ÆÇÈÌÍÎÏÑÕÖ×ØÙÚÛÞåò$"@*-^~',
    'αβχδεφγηιϕκλμνοπθρστυϖωξψζΑΒΧΔΕΦΓΗΙϑΚΛΜΝΟΠΘΡΣΤΥςΩΞΨΖ≤∞↔←→≥×∝∂•≠≡≈∅∩∪⊂⊆∈∉∇∏√⋅¬∧∨⇔⇒∑∫∃∀≅∗−⊥∼',
  ),
}

const SYMBOLS = '[style*="mso-char-type" i], [style*="mso-symbol-font-family" i]'

export function readSymbolFonts(body: HTMLElement): void {
  for (const element of body.querySelectorAll(SYMBOLS)) {
    // The walk from the outer element already reaches this text. A second pass could convert it
    // again: in the symbol font Ø becomes ¬, and ¬ would then become ←.
    if (element.parentElement?.closest(SYMBOLS)) continue
    const style = element.getAttribute('style') ?? ''
    // The plain property must begin a declaration, so a longer name that ends in font-family does
    // not match.
    const [, name = ''] = /(?:mso-symbol-font-family|(?:^|;)\s*font-family):\s*["']?(\w+)/i.exec(style) ?? []
    const signs = FONTS[name.toLowerCase()]
    if (!signs) continue
    const texts = element.ownerDocument.createTreeWalker(element, NodeFilter.SHOW_TEXT)
    while (texts.nextNode()) {
      const text = texts.currentNode as Text
      // Some name them by a number of the font's own.
      const letters = text.data.replace(/[\uF020-\uF0FF]/g, (sign) => String.fromCharCode(sign.charCodeAt(0) - 0xf000))
      // U+F061 has become "a" by now, which the symbol font turns into α. Letters without an entry
      // stay.
      text.data = Array.from(letters, (letter) => signs.get(letter) ?? letter).join('')
    }
  }
}
