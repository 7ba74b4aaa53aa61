/** The data of pictures and the like that a text holds itself, megabytes long. */
const HEAD = ';base64,'
const END = /[^a-z\d+/=]/gi
const LONG = 16 * 1024

/** The text in pieces: every second one is such data. A text without any is one piece. */
export function splitAtData(text: string): string[] {
  if (text.length < LONG) return [text]
  const pieces: string[] = []
  let done = 0
  for (let head = text.indexOf(HEAD); head !== -1; ) {
    const start = head + HEAD.length
    END.lastIndex = start
    const end = END.exec(text)?.index ?? text.length
    if (end - start >= LONG) {
      pieces.push(text.slice(done, start), text.slice(start, end))
      done = end
    }
    head = text.indexOf(HEAD, end)
  }
  pieces.push(text.slice(done))
  return pieces
}
