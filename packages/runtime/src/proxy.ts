/** The server through which this machine reaches the web, where the web is not to be reached at once. */
import { run } from './programs'

interface Proxies {
  http?: string
  https?: string
  /** Names that are reached without. */
  except: string[]
}

const INTERNET_SETTINGS = 'HKCU\\Software\\Microsoft\\Windows\\CurrentVersion\\Internet Settings'
/** Milliseconds: whoever changes networks expects an answer from the new one. */
const KNOWN_FOR = 60_000
/** Without a session that answers, some of these programs wait. */
const BRIEFLY = { leaveAfter: 2000 }
let known: { proxies: Promise<Proxies>; time: number } | undefined

/** Programs that were started by hand follow the environment, the others what the desktop is set to. */
export async function findProxy({ protocol, hostname }: URL): Promise<URL | null> {
  if (!known || Date.now() - known.time > KNOWN_FOR) known = { proxies: readSystem(), time: Date.now() }
  const { http, https, except } = readEnvironment() ?? (await known.proxies)
  const isExcepted = except.some((name) => {
    const end = name.trim().replace(/^\*?\.?/, '')
    return name.trim() === '*' || (end !== '' && (hostname === end || hostname.endsWith(`.${end}`)))
  })
  const proxy = protocol === 'https:' ? https : http
  if (!proxy || isExcepted) return null
  const address = /^\w+:\/\//.test(proxy) ? proxy : `http://${proxy}`
  // Others speak a protocol of their own.
  return URL.canParse(address) && address.startsWith('http://') ? new URL(address) : null
}

function readEnvironment(): Proxies | undefined {
  const read = (name: string) => process.env[name] || process.env[name.toUpperCase()]
  const [http, https] = ['http_proxy', 'https_proxy'].map((name) => read(name) || read('all_proxy'))
  return http || https ? { http, https, except: (read('no_proxy') ?? '').split(',') } : undefined
}

async function readSystem(): Promise<Proxies> {
  if (process.platform === 'darwin') return readMac((await run('scutil', ['--proxy'], BRIEFLY)).output)
  if (process.platform === 'win32')
    return readWindows((await run('reg.exe', ['query', INTERNET_SETTINGS], BRIEFLY)).output)
  return readGnome((await run('gsettings', ['list-recursively', 'org.gnome.system.proxy'], BRIEFLY)).output)
}

const find = (text: string, pattern: RegExp): string => pattern.exec(text)?.[1] ?? ''

function readGnome(text: string): Proxies {
  if (!/^\S+proxy mode 'manual'/m.test(text)) return { except: [] }
  const read = (kind: string) => {
    const host = find(text, new RegExp(`proxy\\.${kind} host '(.+)'`))
    return host && `${host}:${find(text, new RegExp(`proxy\\.${kind} port (\\d+)`))}`
  }
  const except = find(text, /ignore-hosts \[(.*)\]/).replaceAll("'", '')
  return { http: read('http'), https: read('https'), except: except.split(',') }
}

function readMac(text: string): Proxies {
  const read = (kind: string) =>
    find(text, new RegExp(`\\b${kind}Enable : (1)`)) &&
    `${find(text, new RegExp(`\\b${kind}Proxy : (\\S+)`))}:${find(text, new RegExp(`\\b${kind}Port : (\\d+)`))}`
  const except = find(text, /ExceptionsList : <array> \{([^}]*)\}/).match(/(?<= : )\S+/g) ?? []
  return { http: read('HTTP'), https: read('HTTPS'), except }
}

function readWindows(text: string): Proxies {
  const server = find(text, /ProxyServer\s+REG_SZ\s+(\S+)/)
  if (!/ProxyEnable\s+REG_DWORD\s+0x1\b/.test(text) || !server) return { except: [] }
  const read = (kind: string) => (server.includes('=') ? find(server, new RegExp(`(?:^|;)${kind}=([^;]+)`)) : server)
  return { http: read('http'), https: read('https'), except: find(text, /ProxyOverride\s+REG_SZ\s+(\S+)/).split(';') }
}
