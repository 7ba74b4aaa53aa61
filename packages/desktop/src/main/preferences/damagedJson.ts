/** A text, a comment, or a comma before a closing bracket. */
const TOLERATED = /("(?:[^"\\]|\\.)*")|\/\/[^\n]*|\/\*[\s\S]*?\*\/|,(?=\s*[}\]])/g

/**
 * What can still be read of a JSON object that somebody has edited by hand, or that was not written to its end.
 * Undefined when there is nothing.
 */
export function readDamagedJson(source: string): unknown {
  const text = source
    .replace(/^\uFEFF/, '')
    .replace(TOLERATED, '$1')
    .replace(TOLERATED, '$1')
    .trim()
  const whole = parse(text)
  if (whole !== undefined || !text.startsWith('{')) return whole
  // The last complete entry ends before a comma.
  for (let end = text.lastIndexOf(','); end > 0; end = text.lastIndexOf(',', end - 1)) {
    const start = parse(`${text.slice(0, end)}}`)
    if (start !== undefined) return start
  }
  return undefined
}

function parse(text: string): unknown {
  try {
    return JSON.parse(text)
  } catch {
    return undefined
  }
}
