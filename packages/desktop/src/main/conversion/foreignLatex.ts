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

/** Null where pandoc needs no help. */
export function readableLatex(text: string): string | null {
  const readable = text.replace(COLOURED, (_, code: string) => `\\begin{verbatim}\n${readCode(code)}\\end{verbatim}`)
  return readable === text ? null : readable
}
