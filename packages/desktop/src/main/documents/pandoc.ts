/*
 * Holds the calls through which import and export reach pandoc. Both ask `pandoc.exists()` first
 * and show the notice instead of converting when there is none. An import then takes the text that
 * the returned function yields, while an export names a file for the output.
 */
import type { Win } from 'runtime'

/**
 * Which job wanted pandoc. Who leaves it out means an import, so an export has to name itself.
 */
export type PandocContext = 'import' | 'export'

export function setPandocPathResolver(_resolver: () => string): void {
  throw new Error('Not there yet')
}
/** Calling the result runs pandoc once and yields its standard output. */
export function pandoc(_input: string, _format: string, ..._args: string[]): () => Promise<string> {
  throw new Error('Not there yet')
}
/** Whether some pandoc can be run. */
pandoc.exists = (): boolean => {
  throw new Error('Not there yet')
}
export async function verifyPandocBinary(_path: string): Promise<boolean> {
  throw new Error('Not there yet')
}
export async function pandocMarkdownToFile(
  _markdown: string,
  _writer: string,
  _outputPath: string,
  _options: { resourcePath?: string; extraArgs?: string[] } = {},
): Promise<void> {}
export async function pandocWriteDefaultReferenceDocx(_outputPath: string): Promise<void> {}
export async function locatePandoc(_win: Win): Promise<string | null> {
  throw new Error('Not there yet')
}
export async function promptForPandoc(_win: Win, _context: PandocContext = 'import'): Promise<void> {}
export function noticePandocNotFound(_win: Win, _context: PandocContext = 'import'): void {}
