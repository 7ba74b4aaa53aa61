/** Pandoc leaves out what commands say that it does not know: signs, and the words in boxes. */
import definitions from './filters/definitions.tex?raw'

/** Code in colours, as pandoc itself writes it: it reads the commands in it as words, and a dollar sign as a formula. */
const COLOURED =
  /\\begin\{Shaded\}\s*\\begin\{Highlighting\}\[[^\]]*\]\n([\s\S]*?)\\end\{Highlighting\}\s*\\end\{Shaded\}/g
const COLOUR = /\\\w+Tok\{((?:[^\\{}]|\\[\s\S]|\{[^{}]*\})*)\}/g
const SIGNS: Readonly<Record<string, string>> = {
  textless: '<',
  textgreater: '>',
  textquotesingle: "'",
  textasciigrave: '`',
  textbackslash: '\\',
  textasciitilde: '~',
  '^': '^',
  textbar: '|',
}

const readCode = (code: string): string =>
  code
    .replace(COLOUR, '$1')
    .replace(
      /\\(text\w+|\^)\{\}|\\([{}_#$%&])|\{(-)\}/g,
      (written, name = '', sign = '', dash = '') => SIGNS[name] ?? (sign || dash || written),
    )

/** Those that a document does not make for itself: pandoc takes the first of two. */
const definitionsFor = (text: string): string =>
  definitions
    .trim()
    .split('\n')
    .filter((definition) => {
      const name = definition.slice('\\newcommand{\\'.length, definition.indexOf('}'))
      return !new RegExp(`command\\*?\\s*\\{?\\\\${name}(?![a-z])`, 'i').test(text)
    })
    .join('')

/** The text is that of the file, a character for each byte. */
export const readableLatex = (text: string): string =>
  Buffer.from(definitionsFor(text)).toString('latin1') +
  text.replace(COLOURED, (_, code: string) => `\\begin{verbatim}\n${readCode(code)}\\end{verbatim}`)
