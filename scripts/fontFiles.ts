import type { CSSOptions } from 'vite'

/**
 * Font packages offer older formats too, which no browser that runs the pages asks for. And text waits for its
 * font, a few milliseconds from disk: in another one first, it would jump.
 */
export const fontFiles: CSSOptions['postcss'] = {
  plugins: [
    {
      postcssPlugin: 'font-files',
      Declaration: {
        src(declaration) {
          const [modern] = declaration.value.split(',').filter((source) => source.includes('woff2'))
          if (modern && modern !== declaration.value) declaration.value = modern.trim()
        },
        'font-display'(declaration) {
          if (declaration.value !== 'block') declaration.value = 'block'
        },
      },
    },
  ],
}
