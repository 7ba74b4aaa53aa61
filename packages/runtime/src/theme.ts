/** The system's light or dark appearance: asked of the system at start, then told by the pages. */
import { EventEmitter } from 'node:events'
import { findProgram, run } from './programs'
import type { Theme } from './types'

/**
 * Two inputs, the system's value and the chosen source, make one answer; both are set through
 * `#change`, so `updated` is emitted only when that answer flips.
 */
export class SystemTheme extends EventEmitter implements Theme {
  #isSystemDark = false
  #source: Theme['source'] = 'system'

  constructor(private readonly sourceChanged: () => void) {
    super()
  }

  get shouldUseDarkColors(): boolean {
    return this.#source === 'system' ? this.#isSystemDark : this.#source === 'dark'
  }

  get source(): Theme['source'] {
    return this.#source
  }
  set source(source: Theme['source']) {
    this.#change(() => {
      this.#source = source
    })
    // Runs on every assignment, also when no `updated` was emitted: going from "light" to "system"
    // on a light system changes the source but not the colours.
    this.sourceChanged()
  }

  systemChanged(isDark: boolean): void {
    this.#change(() => {
      this.#isSystemDark = isDark
    })
  }

  #change(change: () => void): void {
    const before = this.shouldUseDarkColors
    change()
    if (this.shouldUseDarkColors !== before) this.emit('updated')
  }
}

/** Before any page can tell. The browser looks at the same places. */
export async function readSystemDark(): Promise<boolean> {
  if (process.platform === 'darwin')
    return (await run('defaults', ['read', '-g', 'AppleInterfaceStyle'])).output.trim() === 'Dark'
  if (process.platform === 'win32') {
    const key = 'HKCU\\Software\\Microsoft\\Windows\\CurrentVersion\\Themes\\Personalize'
    // The value 0x0 at the end of the output means dark; 0x1, or output without the value, counts
    // as light.
    return /0x0\s*$/.test((await run('reg', ['query', key, '/v', 'AppsUseLightTheme'])).output)
  }
  // A theme forced by the environment, such as "Adwaita:dark", decides before the desktop's
  // settings are read.
  if (/[:-]dark$/i.test(process.env.GTK_THEME ?? '')) return true
  if (!findProgram('gsettings')) return false
  const read = async (key: string) =>
    (await run('gsettings', ['get', 'org.gnome.desktop.interface', key], { leaveAfter: 1000 })).output.trim()
  const [scheme, theme] = await Promise.all([read('color-scheme'), read('gtk-theme')])
  // The quotes belong to what gsettings prints. With 'default' the theme's name decides, so
  // 'Adwaita-dark' is dark; 'prefer-light' overrules such a name.
  return scheme === "'prefer-dark'" || (scheme !== "'prefer-light'" && /-dark'$/i.test(theme))
}
