/** Code that is all of a paste: where it came from, and where it goes, say whether it is a block. */

const FENCED = /^```(\S*)\n([\s\S]*)\n```$/

export const isCodeBlock = (markdown: string) => FENCED.test(markdown)

/** What nobody writes in code, or hardly ever: a heading of a lower level, a link, a task, a fence. */
const MARKDOWN = /^#{2,6} \S|\]\((?:https?:|\.{0,2}\/|#)[^)\n]*\)|^[-*] \[[ x]\] |^```/im

interface IPastedCode {
  /** The Markdown of the HTML, and the plain text beside it. */
  markdown: string
  text: string
  /** As the editor named it from which the code was copied. */
  language: string
  isWithinText: boolean
}

export function placeCode({ markdown, text, language, isWithinText }: IPastedCode): string {
  const [, ownLanguage, code = ''] = FENCED.exec(markdown) ?? []
  if (ownLanguage === undefined || /^```/m.test(code)) return markdown
  // The source of a document: from an editor, or from a page that shows files as they are.
  if (!ownLanguage && !language && MARKDOWN.test(text)) return text
  // A word out of a listing, which browsers wrap in all that was around it.
  if (isWithinText && !/[\n`]/.test(code)) return `\`${code.trim()}\``
  return ownLanguage ? markdown : `\`\`\`${language}\n${code}\n\`\`\``
}

/** Some editors say which language they copy from. Markdown is no code here. */
export function readEditorLanguage(data: DataTransfer): string {
  try {
    const { mode }: { mode?: unknown } = JSON.parse(data.getData('vscode-editor-data') || '{}')
    return typeof mode === 'string' && /^[\w+#-]+$/.test(mode) ? mode : ''
  } catch {
    return ''
  }
}
