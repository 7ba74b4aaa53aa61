/** Written for the eye only: where a word may part, and whether its letters join. */
const INVISIBLE = /[\u00AD\u200C\u200D]/g

/** A word as dictionaries hold it. */
export const toLookup = (word: string): string => word.replace(INVISIBLE, '').replaceAll('‐', '-').normalize('NFC')
