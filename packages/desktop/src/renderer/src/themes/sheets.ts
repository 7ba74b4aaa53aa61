/** Writes the text of each theme from the tables in `data`. Runs while the pages are built, never in them. */
// biome-ignore lint/style/noRestrictedImports: no page runs this
import { readFileSync } from 'node:fs'
import { THEMES } from '../../../common/theme'
import classic from './data/classic.json' with { type: 'json' }
import code from './data/code-colours.json' with { type: 'json' }
import darkPalettes from './data/dark-palettes.json' with { type: 'json' }
import house from './data/house.json' with { type: 'json' }
import lightPalettes from './data/light-palettes.json' with { type: 'json' }
import template from './data/template.json' with { type: 'json' }
import { findLegible } from './legible'

/** What a style sheet sets on the root. */
function readValues(sheet: string): Values {
  const text = readFileSync(new URL(sheet, import.meta.url), 'utf8')
  return Object.fromEntries([...text.matchAll(/--([\w-]+):\s*([^;]+);/g)].map(([, name, value]) => [name, value]))
}

type Variant = 'dark' | 'light'
type Values = Readonly<Record<string, string>>
interface Rule {
  selector: string
  declarations: ReadonlyArray<{ property: string; value: string; important?: boolean }>
}
interface CodeRule {
  selectors: readonly string[]
  colour?: string
  backgroundColour?: string
  declarations?: Readonly<Record<string, string | undefined>>
}
/** How a palette theme comes by the value of a property. */
interface TemplateProperty {
  name: string
  kind: string
  from?: string
  to?: string
  value?: string | Readonly<Record<Variant, string>>
  alpha?: Readonly<Record<Variant, number>>
}

/** What the themes call components by, and the classes of those in use. */
const COMPONENTS: Values = {
  sourceEditorLine: '.cm-line',
  kitMask: '.el-overlay',
  kitDialog: '.el-dialog',
  kitButton: '.el-button',
  kitPrimaryButton: '.el-button--primary',
}

const block = (selector: string, lines: readonly string[]): string => `${selector} {\n  ${lines.join('\n  ')}\n}`
const root = (values: Values, selector = ':root'): string =>
  block(
    selector,
    Object.entries(values).map(([name, value]) => `--${name}: ${value};`),
  )

/** Names in braces stand for a value of the same theme or for a component. */
function writeRule({ selector, declarations }: Rule, values: Values): string {
  const fill = (text: string) =>
    text.replace(/\{(\w+)\}/g, (_match, name: string) => {
      const value = COMPONENTS[name] ?? values[name]
      if (value === undefined) throw new Error(`A theme rule asks for "${name}", which no table has.`)
      return value
    })
  return block(
    fill(selector),
    declarations.map(
      ({ property, value, important }) => `${property}: ${fill(value)}${important ? ' !important' : ''};`,
    ),
  )
}

/** The same colour at another strength. */
function withAlpha(colour: string, alpha: number): string {
  const channels = /^#(..)(..)(..)$/.exec(colour)?.slice(1)
  if (!channels) throw new Error(`"${colour}" is not a colour of six digits.`)
  return `rgba(${channels.map((channel) => Number.parseInt(channel, 16)).join(', ')}, ${alpha})`
}

/** Where a theme draws the boxes of tasks, the engine only says where. */
const PLAIN_BOX: Rule = {
  selector: '.vn-task-list-item > .vn-task-list-checkbox.vn-task-list-checkbox',
  declarations: [
    { property: 'top', value: 'calc(var(--vn-line-height, 1.6) * 0.5 * var(--vn-font-size, 16px) - 8px)' },
    { property: 'inset-inline-start', value: '-29px' },
    { property: 'border', value: 'none' },
    { property: 'background', value: 'none' },
  ],
}

interface Theme {
  properties: Values
  rules: readonly Rule[]
  /** What the rules may name. */
  literals: Values
}

function paletteTheme(palette: Values, variant: Variant): Theme {
  const properties: Record<string, string> = {}
  const get = (name = ''): string => {
    const value = properties[name] ?? palette[name]
    if (value === undefined) throw new Error(`A palette lacks "${name}".`)
    return value
  }
  for (const { name, kind, from, to, value, alpha } of template.properties as readonly TemplateProperty[]) {
    if (kind === 'reference') properties[name] = `var(--${to})`
    else if (kind === 'derived' && alpha) properties[name] = withAlpha(get(from), alpha[variant])
    else if (kind === 'fixed' && value) properties[name] = typeof value === 'string' ? value : value[variant]
    else properties[name] = get(kind === 'repeat' ? from : name)
  }
  return { properties, rules: template.rules, literals: { ...palette, ...properties } }
}

const findIn = <Value>(table: Readonly<Record<string, Value>>, id: string): Value | undefined => table[id]

function findTheme(id: string): Theme {
  const own = findIn<Values>(house, id)
  if (own) return { properties: own, rules: [], literals: own }
  const dark = findIn<Values>(darkPalettes, id)
  if (dark) return paletteTheme(dark, 'dark')
  const light = findIn<Values>(lightPalettes, id)
  if (light) return paletteTheme(light, 'light')
  const theme = findIn<{ properties: Values; rules: readonly Rule[] }>(classic, id)
  if (!theme) throw new Error(`There is no theme "${id}".`)
  const drawsBoxes = theme.rules.some(({ selector }) => selector.includes('.vn-task-list-item > input::before'))
  const rules = drawsBoxes ? [...theme.rules, PLAIN_BOX] : theme.rules
  return { properties: theme.properties, rules, literals: theme.properties }
}

export function editorSheet(id: string): string {
  const { properties, rules, literals } = findTheme(id)
  return [root(properties), ...rules.map((rule) => writeRule(rule, literals))].join('\n')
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
        findLegible({ ...BASE_VALUES, ...(id === 'light' ? {} : findTheme(id).properties) }),
        ':root:where(:not([data-own-colours]))',
      )

function codeRules(id: string): { rules: readonly CodeRule[]; colours: Values } {
  const rules: readonly CodeRule[] = code.template
  const after = (selector: string) => rules.findIndex(({ selectors }) => selectors.includes(selector)) + 1
  if (id === 'one-dark') {
    const { insteadOfRulesAfterPunctuation, ...colours } = code.differences['one-dark']
    return { rules: [...rules.slice(0, after('.token.punctuation')), ...insteadOfRulesAfterPunctuation], colours }
  }
  const colours = (code.sheets as Readonly<Record<string, Values>>)[id]
  if (!colours) throw new Error(`There are no code colours "${id}".`)
  if (id !== 'dark') return { rules, colours }
  const { withoutSelectors, insertedAfterStringRule } = code.differences.dark
  const kept = rules.map((rule) => ({
    ...rule,
    selectors: rule.selectors.filter((selector) => !withoutSelectors.includes(selector)),
  }))
  return { rules: kept.toSpliced(after('.token.string'), 0, ...insertedAfterStringRule), colours }
}

export function codeSheet(id: string): string {
  const { rules, colours } = codeRules(id)
  return rules
    .map(({ selectors, colour, backgroundColour, declarations = {} }) =>
      block(selectors.join(',\n'), [
        ...(colour ? [`color: ${colours[colour]};`] : []),
        ...(backgroundColour ? [`background: ${colours[backgroundColour]};`] : []),
        ...Object.entries(declarations).map(([property, value]) => `${property}: ${value};`),
      ]),
    )
    .join('\n')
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
