/** What people call the language of a dictionary, in that language itself. */
const HUNSPELL_DICTIONARY_LANGUAGE_MAP: Readonly<Record<string, string>> = { 'en-US': 'English (en-US)' }

function nativeName(language: string): string | undefined {
  try {
    return new Intl.DisplayNames([language], { type: 'language', fallback: 'none' }).of(language)
  } catch {
    return undefined
  }
}

export function getLanguageName(code: string | undefined): string | undefined {
  if (!code || code.length < 2) return undefined
  const label = HUNSPELL_DICTIONARY_LANGUAGE_MAP[code]
  if (label) return label
  const language = code.slice(0, 2).toLowerCase()
  const name = nativeName(language)
  // Many languages write their own name small, which no list of choices does.
  return name ? `${name.charAt(0).toLocaleUpperCase(language)}${name.slice(1)} (${code})` : `Unknown (${code})`
}
