/** The start-up values of a page, which stand in its address. */
export interface PageEnvironment {
  /** Style values that hold until the preferences arrive. Missing ones are null. */
  initialState: {
    codeFontFamily: string | null
    /** Pixels, as text. */
    codeFontSize: string | null
    hideScrollbar: boolean
    theme: string | null
  }
  env: { debug: boolean; windowId: number; type: string | null }
  userDataPath: string | null
}

export function parseUrlArgs(search: string = globalThis.location.search): PageEnvironment {
  const args = new URLSearchParams(search)
  const windowId = Number(args.get('wid'))
  if (Number.isNaN(windowId)) throw new Error('Error while parsing URL arguments: windowId!')
  return {
    initialState: {
      codeFontFamily: args.get('cff'),
      codeFontSize: args.get('cfs'),
      hideScrollbar: args.get('hsb') === '1',
      theme: args.get('theme'),
    },
    env: { debug: args.get('debug') === '1', windowId, type: args.get('type') },
    userDataPath: args.get('udp'),
  }
}

/** Names this page's window in messages; -1 while the page has no environment. */
export function windowId(): number {
  return globalThis.orvella?.env?.windowId ?? -1
}
