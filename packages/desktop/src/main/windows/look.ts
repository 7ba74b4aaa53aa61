import { join } from 'node:path'
import { pathToFileURL } from 'node:url'
import type { WindowOptions } from 'runtime'
import { PRODUCT } from '../../common/product'
import { getThemeBackgroundColor } from '../../common/theme'
import { app } from '../application'
import { flags, pageFolder } from '../environment'

/** The page, and what it looks like before it has asked for anything. Later changes reach it as messages. */
export function lookOfWindow(type: string): Pick<WindowOptions, 'title' | 'backgroundColor' | 'url'> {
  const { codeFontFamily, codeFontSize, hideScrollbar, theme } = app.preferences.getAll()
  const url = pathToFileURL(join(pageFolder, 'index.html'))
  // Screen readers read a page aloud from its menu on as soon as it has loaded, unless its address names a place in it. An
  // element of that name would take the focus from the text.
  url.hash = 'text'
  return {
    title: PRODUCT.displayName,
    backgroundColor: getThemeBackgroundColor(theme),
    url: (id) => {
      url.search = new URLSearchParams({
        udp: app.paths.userDataPath,
        debug: flags.debug ? '1' : '0',
        wid: String(id),
        type,
        cff: codeFontFamily,
        cfs: String(codeFontSize),
        hsb: hideScrollbar ? '1' : '0',
        theme,
      }).toString()
      return url.href
    },
  }
}
