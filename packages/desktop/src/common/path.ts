/**
 * Path operations of the pages: POSIX rules on every platform. Windows paths are understood too; a
 * backslash counts as a separator, and results use forward slashes behind the drive or share. Only in a path
 * from the root of another system it is a letter, as it is to that system.
 */
import type { BridgePath, ParsedPath } from './bridge'

const slashed = (path: string): string => path.replaceAll('\\', '/')
const isPosix = (path: string): boolean => /^\/(?![\\/])/.test(path)

/** "C:" or "//server/share", then the rest. */
function splitVolume(path: string): [volume: string, rest: string] {
  if (isPosix(path)) return ['', path]
  const whole = slashed(path)
  const volume = /^(?:[A-Za-z]:|\/\/[^/]+\/[^/]+)(?=\/|$)/.exec(whole)?.[0] ?? ''
  return [volume, whole.slice(volume.length)]
}

function normalizeRest(rest: string): string {
  const isRooted = rest.startsWith('/')
  const parts: string[] = []
  for (const part of rest.split('/')) {
    if (part === '' || part === '.') continue
    if (part !== '..') parts.push(part)
    else if (parts.length > 0 && parts.at(-1) !== '..') parts.pop()
    else if (!isRooted) parts.push(part)
  }
  const body = parts.join('/')
  if (isRooted && body === '') return '/'
  return `${isRooted ? '/' : ''}${body || (rest === '' ? '' : '.')}${rest.endsWith('/') ? '/' : ''}`
}

function normalize(path: string): string {
  const [volume, rest] = splitVolume(path)
  return volume + normalizeRest(rest) || '.'
}

function isAbsolute(path: string): boolean {
  const [volume, rest] = splitVolume(path)
  return volume.startsWith('//') || rest.startsWith('/')
}

/** Only the first part can name a volume: "/" and "a" are no share. */
function join(...parts: string[]): string {
  const [first = '', ...others] = parts.filter(Boolean)
  const [volume, rest] = splitVolume(first)
  return volume + normalizeRest([rest, ...others.map(slashed)].join('/')) || '.'
}

function dirname(path: string): string {
  const [volume, rest] = splitVolume(path)
  const trimmed = rest.replace(/\/+$/, '')
  const slash = trimmed.lastIndexOf('/')
  if (slash > 0) return volume + trimmed.slice(0, slash).replace(/\/+$/, '') || '/'
  if (rest.startsWith('/')) return `${volume}/`
  return volume || '.'
}

function basename(path: string, suffix = ''): string {
  const [, rest] = splitVolume(path)
  const trimmed = rest.replace(/\/+$/, '')
  const name = trimmed.slice(trimmed.lastIndexOf('/') + 1)
  return suffix !== '' && name !== suffix && name.endsWith(suffix) ? name.slice(0, -suffix.length) : name
}

/** The last dot of the name, unless the name begins with it. */
function extname(path: string): string {
  const name = basename(path)
  const dot = name.lastIndexOf('.')
  return dot > 0 && name !== '..' ? name.slice(dot) : ''
}

function parse(path: string): ParsedPath {
  const [volume, rest] = splitVolume(path)
  const base = basename(path)
  const ext = extname(path)
  const dir = dirname(path)
  return {
    root: volume + (rest.startsWith('/') ? '/' : ''),
    dir: dir === '.' && !/^\.\/./.test(rest) ? '' : dir,
    base,
    ext,
    name: base.slice(0, base.length - ext.length),
  }
}

/** `cwd` is what relative paths are resolved against. */
export function createPath(cwd: string): BridgePath {
  const resolve = (...parts: string[]): string => {
    const start = parts.findLastIndex(isAbsolute)
    const resolved = start < 0 ? join(cwd, ...parts) : join(...parts.slice(start))
    return resolved.length > 1 && !/^[A-Za-z]:\/$/.test(resolved) ? resolved.replace(/\/$/, '') : resolved
  }

  const relative = (from: string, to: string): string => {
    const [fromVolume, fromRest] = splitVolume(resolve(from))
    const [toVolume, toRest] = splitVolume(resolve(to))
    if (fromVolume.toLowerCase() !== toVolume.toLowerCase()) return toVolume + toRest
    const fromParts = fromRest.split('/').filter(Boolean)
    const toParts = toRest.split('/').filter(Boolean)
    let shared = 0
    while (shared < fromParts.length && fromParts[shared] === toParts[shared]) shared++
    return [...fromParts.slice(shared).map(() => '..'), ...toParts.slice(shared)].join('/')
  }

  return {
    basename,
    dirname,
    extname,
    join,
    resolve,
    relative,
    isAbsolute,
    normalize,
    parse,
    sep: '/',
  }
}
