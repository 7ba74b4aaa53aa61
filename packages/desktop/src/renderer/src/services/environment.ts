/** The start-up values of a page, read from its address, and where its user data lies. */
import { desktop, path } from './bridge'

/** Style values that hold until the preferences arrive. Missing ones are null. */
interface InitialState {
  codeFontFamily: string | null
  /** Pixels, as text. */
  codeFontSize: string | null
  hideScrollbar: boolean
  theme: string | null
  titleBarStyle: string | null
}

interface UrlArguments {
  type: string | null
  debug: boolean
  userDataPath: string | null
  windowId: number
  initialState: InitialState
}

export interface PageEnvironment {
  initialState: InitialState
  env: { debug: boolean; paths: RendererPaths; windowId: number; type: string | null }
  paths: RendererPaths
}

/** The page's copy of the layout of the user-data folder. */
export class EnvPaths {
  readonly userDataPath: string
  readonly runtimeUserDataPath: string
  readonly logPath: string
  readonly preferencesPath: string
  readonly dataCenterPath: string
  readonly preferencesFilePath: string
  readonly editorBufferStorePath: string

  constructor(userDataPath: string | null) {
    if (!userDataPath) throw new Error('No user data path is given.')
    const now = new Date()
    this.userDataPath = userDataPath
    this.runtimeUserDataPath = userDataPath
    this.logPath = path.join(userDataPath, 'logs', `${now.getFullYear()}${now.getMonth() + 1}`)
    this.preferencesPath = userDataPath
    this.dataCenterPath = userDataPath
    this.preferencesFilePath = path.join(userDataPath, 'preferences.json')
    this.editorBufferStorePath = path.join(userDataPath, 'editorStates')
  }
}

const ripgrepBinaryPath = desktop.process.env.ORVELLA_RIPGREP_PATH || desktop.paths.ripgrepBinary || ''

export class RendererPaths extends EnvPaths {
  readonly ripgrepBinaryPath = ripgrepBinaryPath
}

export function parseUrlArgs(search: string = globalThis.location.search): UrlArguments {
  const args = new URLSearchParams(search)
  const windowId = Number(args.get('wid'))
  if (Number.isNaN(windowId)) throw new Error('Error while parsing URL arguments: windowId!')
  return {
    type: args.get('type'),
    debug: args.get('debug') === '1',
    userDataPath: args.get('udp'),
    windowId,
    initialState: {
      codeFontFamily: args.get('cff'),
      codeFontSize: args.get('cfs'),
      hideScrollbar: args.get('hsb') === '1',
      theme: args.get('theme'),
      titleBarStyle: args.get('tbs'),
    },
  }
}

/** Names this page's window in messages; -1 while the page has no environment. */
export function windowId(): number {
  return globalThis.orvella?.env?.windowId ?? -1
}
