import type { Plugin } from 'vite'
import { writeThemeModule, writeThemesModule } from '../packages/desktop/src/renderer/src/themes/sheets'

/** `import { themeGetters } from 'virtual:themes'`: the sheets as constants, so that no page has to write them. */
export function themeSheets(): Plugin {
  const name = 'virtual:themes'
  return {
    name: 'theme-sheets',
    resolveId: (id) => (id === name || id.startsWith(`${name}/`) ? `\0${id}` : null),
    load(id) {
      if (id === `\0${name}`) return writeThemesModule(name)
      return id.startsWith(`\0${name}/`) ? writeThemeModule(id.slice(name.length + 2)) : null
    },
  }
}
