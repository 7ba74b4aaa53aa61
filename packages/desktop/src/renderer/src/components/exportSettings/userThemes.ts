import { fileUtils, path } from '../../services/bridge'
import type { Choice } from './settings'

/** The style sheets in the user's folder for them, one after the other as they are read. */
export async function loadThemesFromDisk(add: (theme: Choice<string>) => void): Promise<void> {
  const userDataPath = globalThis.orvella?.userDataPath
  if (!userDataPath) return
  const folder = path.join(userDataPath, 'themes/export')
  if (!(await fileUtils.isDirectory(folder))) return
  for (const name of await fileUtils.readdir(folder).catch(() => [])) {
    if (!/.\.css$/i.test(name)) continue
    try {
      const file = path.join(folder, name)
      if (await fileUtils.isFile(file))
        add({ value: name, label: themeLabel(await fileUtils.readFile(file, 'utf8'), name) })
    } catch (error) {
      console.error('loadThemesFromDisk failed:', error)
    }
  }
}

/** A sheet names itself in the comment that it begins with. Existing sheets rely on where the name ends. */
export const themeLabel = (css: string, name: string): string => /^\/\*+[ \t]*([A-z0-9 -]+)/.exec(css)?.[1] ?? name
