/** Bytes in which a page declares its encoding. */
const DECLARATION_LENGTH = 1024

/** The title of a web page; empty when it cannot be told. */
export async function getPageTitle(address: string): Promise<string> {
  if (!address.startsWith('http') || !navigator.onLine) return ''
  try {
    const response = await fetch(address, { headers: { accept: 'text/html' }, mode: 'cors', credentials: 'omit' })
    const type = response.headers.get('content-type') ?? ''
    if (response.status !== 200 || !/text\/html/i.test(type)) return ''
    const source = decode(await response.arrayBuffer(), type)
    // Neither scripts nor pictures of this document are ever loaded.
    const page = new DOMParser().parseFromString(source, 'text/html')
    return page.querySelector('title')?.textContent.replace(/\s+/g, ' ').trim() ?? ''
  } catch {
    // Offline, refused, no page: the address says it all.
    return ''
  }
}

function decode(bytes: ArrayBuffer, contentType: string): string {
  const start = new TextDecoder('latin1').decode(bytes.slice(0, DECLARATION_LENGTH))
  const [, charset = 'utf-8'] = /charset\s*=\s*["']?([\w-]+)/i.exec(`${contentType} ${start}`) ?? []
  try {
    return new TextDecoder(charset).decode(bytes)
  } catch {
    return new TextDecoder().decode(bytes)
  }
}
