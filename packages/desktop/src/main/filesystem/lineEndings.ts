import type { LineEnding } from '../../common/records'

export function getLineEnding(_lineEnding: LineEnding): '\n' | '\r\n' {
  throw new Error('Not there yet')
}
export function convertLineEndings(_text: string, _lineEnding: LineEnding): string {
  throw new Error('Not there yet')
}
