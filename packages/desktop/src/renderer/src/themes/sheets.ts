/** Writes the text of each theme from the tables in `data`. Runs while the pages are built, never in them. */
// biome-ignore lint/style/noRestrictedImports: no page runs this
import { readFileSync } from 'node:fs'
import { isDarkThemeId, THEMES } from '../../../common/theme'
import codeColours from './data/code-colours.json' with { type: 'json' }
import house from './data/house.json' with { type: 'json' }
import palettes from './data/palettes.json' with { type: 'json' }
import template from './data/template.json' with { type: 'json' }
import { findLegible, parseColour, writeColour } from './legible'
import { CHANGED_LINES, codeGround, codeTokens, paletteRules } from './rules'

const read = (sheet: string): string => readFileSync(new URL(sheet, import.meta.url), 'utf8')

/** What a style sheet sets on the root. */
const readValues = (sheet: string): Values =>
  Object.fromEntries([...read(sheet).matchAll(/--([\w-]+):\s*([^;]+);/g)].map(([, name, value]) => [name, value]))

type Variant = 'dark' | 'light'
type Values = Readonly<Record<string, string>>
/** How a theme comes by the value of a property that it does not set itself. */
interface TemplateProperty {
  name: string
  value?: string | Readonly<Record<Variant, string>>
  /** That of another property, at a strength of its own. */
  from?: string
  alpha?: number | Readonly<Record<Variant, number>>
}

/** The themes with rules of their own. */
const OWN_RULES: Readonly<Record<string, readonly string[]>> = {
  graphite: ['taskBoxes', 'graphite'],
  'material-dark': ['material-dark'],
  'one-dark': ['taskBoxes', 'one-dark'],
  ulysses: ['taskBoxes', 'ulysses'],
}

const root = (values: Values, selector = ':root'): string => {
  const lines = Object.entries(values).map(([name, value]) => `  --${name}: ${value};`)
  return `${selector} {\n${lines.join('\n')}\n}`
}

/** The same colour at another strength. */
function withAlpha(colour: string, alpha: number): string {
  const [red, green, blue] = parseColour(colour)
  return writeColour([red, green, blue, alpha])
}

const findIn = <Value>(table: Readonly<Record<string, Value>>, id: string): Value | undefined => table[id]

function findProperties(id: string): Values {
  const own = findIn<Values>(house, id) ?? findIn<Values>(palettes, id)
  if (!own) throw new Error(`There is no theme "${id}".`)
  const variant = isDarkThemeId(id) ? 'dark' : 'light'
  const pick = <Value extends string | number>(value?: Value | Readonly<Record<Variant, Value>>) =>
    typeof value === 'object' ? value[variant] : value
  const properties: Record<string, string> = {}
  for (const { name, value, from, alpha } of template as readonly TemplateProperty[]) {
    const source = from && properties[from]
    const strength = pick(alpha)
    const found = own[name] ?? pick(value) ?? (source && strength ? withAlpha(source, strength) : source)
    if (found === undefined) throw new Error(`The theme "${id}" lacks "${name}".`)
    properties[name] = found
  }
  const { chromeBorder: _drawnByRules, ...others } = own
  return { ...properties, ...others }
}

export function editorSheet(id: string): string {
  const properties = findProperties(id)
  const chromeBorder = findIn<Values>(palettes, id)?.chromeBorder
  const shared = chromeBorder ? [paletteRules({ ...properties, chromeBorder })] : []
  const own = (OWN_RULES[id] ?? []).map((name) => read(`./data/${name}.css`))
  return [root(properties), ...shared, ...own].join('\n')
}

const BASE_VALUES: Values = {
  ...readValues('../styles/baseValues.css'),
  ...readValues('../../../../../vorna/src/style/variables.css'),
}

/** What the window's own text needs to be readable; "light" has no sheet but the application's own values. */
const legibleSheet = (id: string): string =>
  id in house
    ? ''
    : root(
        findLegible({ ...BASE_VALUES, ...(id === 'light' ? {} : findProperties(id)) }),
        ':root:where(:not([data-own-colours]))',
      )

export function codeSheet(id: string): string {
  const colours = findIn<Values>(codeColours, id)
  if (!colours) throw new Error(`There are no code colours "${id}".`)
  const tokens = id === 'one-dark' ? read('./data/one-dark-code.css') : codeTokens(colours)
  return [codeGround(colours), tokens, id === 'dark' ? CHANGED_LINES : ''].join('\n')
}

const sheetOf = ({ id, codeColours = '' }: { id: string; codeColours?: string }): string =>
  `${editorSheet(id)}\n${legibleSheet(id)}\n${codeSheet(codeColours)}`

/** The source of a module with the sheet of one theme. */
export function writeThemeModule(id: string): string {
  const theme = THEMES.find((candidate) => candidate.id === id)
  if (!theme) throw new Error(`There is no theme "${id}".`)
  return `export default ${JSON.stringify(sheetOf(theme))}`
}

/** The source of a module with a getter for each theme. Only those of the house are in it: all would be long to read. */
export function writeThemesModule(prefix: string): string {
  const getters = THEMES.filter(({ codeColours }) => codeColours).map((theme) => {
    const [id, source] = [JSON.stringify(theme.id), JSON.stringify(`${prefix}/${theme.id}`)]
    return theme.id in house
      ? `${id}: () => ${JSON.stringify(sheetOf(theme))}`
      : `${id}: () => import(${source}).then((theme) => theme.default)`
  })
  return [
    `export const themeGetters = { ${getters.join(', ')} }`,
    `export const lightLegible = ${JSON.stringify(legibleSheet('light'))}`,
  ].join('\n')
}
