export async function writeFile(
  _pathname: string,
  _content: string | Uint8Array,
  _extension?: string,
  _encoding: BufferEncoding = 'utf-8',
): Promise<void> {
  throw new Error('Not there yet')
}
