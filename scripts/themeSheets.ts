import type { Plugin } from 'vite'
import { writeThemeModule } from '../packages/desktop/src/renderer/src/themes/sheets'

/** `import { themeGetters } from 'virtual:themes'`: the sheets as constants, so that no page has to write them. */
export function themeSheets(): Plugin {
  const name = 'virtual:themes'
  return {
    name: 'theme-sheets',
    resolveId: (id) => (id === name ? `\0${name}` : null),
    load: (id) => (id === `\0${name}` ? writeThemeModule() : null),
  }
}
