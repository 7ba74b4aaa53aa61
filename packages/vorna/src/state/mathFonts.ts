/** The fonts of typeset formulas as data, half a megabyte that is loaded with the first export. */

const files = import.meta.glob<string>('../../../../node_modules/katex/dist/fonts/*.woff2', {
  query: '?inline',
  import: 'default',
  eager: true,
})

/** By family, weight and style. The files are named "Family-BoldItalic". */
export const FACE_TO_DATA_URI: Readonly<Record<string, string>> = Object.fromEntries(
  Object.entries(files).map(([path, data]) => {
    const [, family, face = ''] = /([^/]+)-(\w+)\.woff2$/.exec(path) ?? []
    return [
      `${family}|${face.includes('Bold') ? 'bold' : 'normal'}|${face.includes('Italic') ? 'italic' : 'normal'}`,
      data,
    ]
  }),
)

const WEIGHTS: Readonly<Record<string, string>> = { '400': 'normal', '700': 'bold' }

/** The style sheet of formulas with its fonts inside, so that a page needs no file beside it. */
export function inlineMathFonts(css: string): string {
  return css.replace(/@font-face\s*\{[^}]*\}/g, (rule) => {
    const read = (property: string) =>
      new RegExp(`${property}:\\s*([^;}]+)`).exec(rule)?.[1]?.replace(/['"]/g, '').trim() ?? ''
    const weight = read('font-weight')
    const data = FACE_TO_DATA_URI[`${read('font-family')}|${WEIGHTS[weight] ?? weight}|${read('font-style')}`]
    return data ? rule.replace(/src:[^;}]*/, `src:url(${data}) format("woff2")`) : rule
  })
}
