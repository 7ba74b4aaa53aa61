/** "Delete: word", with the colon of the language: French sets a blank before it, Chinese has a wide one. */
export function withColon(name: string, text: string, language: string): string {
  if (language.startsWith('zh')) return `${name}：${text}`
  return `${name}${language === 'fr' ? '\u00A0' : ''}: ${text}`
}
