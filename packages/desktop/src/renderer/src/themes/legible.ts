/**
 * Many a theme has text too faint for the ground on which it stands. Its own colours stay as they are, and with them
 * the document. What the window says in them it says in inks: this finds an ink near each colour that can be read.
 * Runs while the pages are built.
 */
type Colour = readonly [red: number, green: number, blue: number, alpha: number]
type Values = Readonly<Record<string, string>>

/** 4.5 to 1 is asked for; the screen rounds. */
const LEAST_CONTRAST = 4.6

/** Some grounds let others through, on which they lie. */
const PAPER = ['editorBgColor']
const DOCUMENT = ['editorBgColor', 'editorColor10', 'codeBlockBgColor', 'floatBgColor', 'rgba(255, 222, 90, 0.2)']
const CHROME = ['editorBgColor', 'sideBarBgColor', 'sideBarItemHoverBgColor', 'floatBgColor', 'floatHoverColor']
const FIELDS = ['inputBgColor', 'inputBgColor on sideBarBgColor', 'inputBgColor on floatBgColor']
const BUTTONS = ['buttonBgColor', 'buttonBgColorHover', 'buttonBgColorActive']

/** Colours that the style sheets have for text alone, and what each is a readable form of. */
const INKS: ReadonlyArray<{ inks: Values; grounds: readonly string[] }> = [
  { inks: { ink: 'editorColor', ink80: 'editorColor80', ink60: 'editorColor60' }, grounds: [...CHROME, ...FIELDS] },
  { inks: { ink50: 'editorColor50' }, grounds: [...CHROME, ...FIELDS] },
  { inks: { ink40: 'editorColor40', ink30: 'editorColor30' }, grounds: CHROME },
  { inks: { 'ink-50': 'editor-color-50', 'ink-30': 'editor-color-30' }, grounds: DOCUMENT },
  { inks: { 'ink-code': 'editor-color' }, grounds: ['codeBlockBgColor'] },
  { inks: { accentInk: 'themeColor', highlightInk: 'highlightThemeColor' }, grounds: [...CHROME, 'themeColor10'] },
  { inks: { sideBarInk: 'sideBarColor', sideBarQuietInk: 'sideBarTextColor' }, grounds: CHROME },
  { inks: { tabInk: 'sideBarColor', segmentInk: 'sideBarColor', tocDeepInk: 'sideBarColor' }, grounds: CHROME },
  { inks: { fieldInk: 'sideBarTextColor', fieldHintInk: 'sideBarTextColor' }, grounds: [...CHROME, ...FIELDS] },
  { inks: { statusBarInk: 'editorColor50', focusMarkerInk: 'editorColor50' }, grounds: PAPER },
  { inks: { floatInk: 'floatFontColor' }, grounds: ['floatBgColor'] },
  { inks: { sideBarTitleInk: 'sideBarTitleColor' }, grounds: CHROME },
  { inks: { 'delete-ink': 'deleteColor' }, grounds: ['editorBgColor', 'codeBlockBgColor', 'floatBgColor'] },
  { inks: { buttonInk: 'buttonFontColor', 'button-ink': 'buttonFontColor' }, grounds: BUTTONS },
  { inks: { buttonInkHover: 'buttonFontColorHover', buttonInkActive: 'buttonFontColorActive' }, grounds: BUTTONS },
  // Here the ground gives way.
  { inks: { buttonPrimaryGround: 'buttonPrimaryBgColor' }, grounds: ['buttonPrimaryFontColor'] },
  { inks: { buttonPrimaryGroundHover: 'buttonPrimaryBgColorHover' }, grounds: ['buttonPrimaryFontColorHover'] },
  { inks: { buttonPrimaryGroundActive: 'buttonPrimaryBgColorActive' }, grounds: ['buttonPrimaryFontColorActive'] },
]

/** What lies behind the match of a search, and lets its text through. */
const MATCH_GROUNDS = ['matchGround', 'match-ground']

export function parseColour(css: string): Colour {
  // Of a gradient the first colour.
  const [text = ''] = /#[\da-f]{3,6}\b|rgba?\([^)]*\)/i.exec(css) ?? []
  if (text.startsWith('#')) {
    const digits = text.length === 4 ? text.replace(/[\da-f]/gi, '$&$&') : text
    const [red = 0, green = 0, blue = 0] = (digits.match(/[\da-f]{2}/gi) ?? []).map((pair) => Number.parseInt(pair, 16))
    return [red, green, blue, 1]
  }
  const [red, green, blue, alpha = 1] = (text.match(/[\d.]+/g) ?? []).map(Number)
  if (red === undefined || green === undefined || blue === undefined) throw new Error(`"${css}" has no colour.`)
  return [red, green, blue, alpha]
}

export const writeColour = ([red, green, blue, alpha]: Colour): string =>
  `rgba(${[red, green, blue].map(Math.round).join(', ')}, ${Number(alpha.toFixed(2))})`

const mix = (top: Colour, bottom: Colour, share: number): Colour => {
  const channel = (index: 0 | 1 | 2) => top[index] * share + bottom[index] * (1 - share)
  return [channel(0), channel(1), channel(2), bottom[3]]
}
const over = (top: Colour, bottom: Colour): Colour => mix(top, bottom, top[3])

function luminance(colour: Colour): number {
  const [red = 0, green = 0, blue = 0] = colour.slice(0, 3).map((channel) => {
    const share = channel / 255
    return share <= 0.04045 ? share / 12.92 : ((share + 0.055) / 1.055) ** 2.4
  })
  return 0.2126 * red + 0.7152 * green + 0.0722 * blue
}
const contrast = (one: number, other: number): number => (Math.max(one, other) + 0.05) / (Math.min(one, other) + 0.05)

const strength = (text: Colour, ground: Colour): number => contrast(luminance(over(text, ground)), luminance(ground))
const standsOut = (text: Colour, grounds: readonly Colour[]): boolean =>
  grounds.every((ground) => strength(text, ground) >= LEAST_CONTRAST)

const STEPS = Array.from({ length: 51 }, (_, step) => step / 50)
const BLACK: Colour = [0, 0, 0, 1]
const WHITE: Colour = [255, 255, 255, 1]

/** The same colour, less transparent, then darker or lighter, until it stands out. */
function strengthen(text: Colour, grounds: readonly Colour[]): Colour {
  const [red, green, blue, alpha] = text
  const opaque: Colour = [red, green, blue, 1]
  const end = Math.max(...grounds.map(luminance)) > 0.18 ? BLACK : WHITE
  const tries: Colour[] = [
    ...STEPS.map((step): Colour => [red, green, blue, alpha + (1 - alpha) * step]),
    ...STEPS.map((step) => mix(end, opaque, step)),
  ]
  return tries.find((colour) => standsOut(colour, grounds)) ?? end
}

/** Of a colour in OKLCH, as a screen shows it: what it has no light for is cut off. */
function shownLuminance(lightness: number, chroma: number, hue: number): number {
  const [a, b] = [chroma * Math.cos(hue), chroma * Math.sin(hue)]
  const long = (lightness + 0.3963377774 * a + 0.2158037573 * b) ** 3
  const middle = (lightness - 0.1055613458 * a - 0.0638541728 * b) ** 3
  const short = (lightness - 0.0894841775 * a - 1.291485548 * b) ** 3
  const shown = (channel: number) => Math.min(1, Math.max(0, channel))
  return (
    0.2126 * shown(4.0767416621 * long - 3.3077115913 * middle + 0.2309699292 * short) +
    0.7152 * shown(-1.2684380046 * long + 2.6097574011 * middle - 0.3413193965 * short) +
    0.0722 * shown(-0.0041960863 * long - 0.7034186147 * middle + 1.707614701 * short)
  )
}

/** How light or dark a colour of any hue must be on this ground; the lightness is that of OKLCH. */
function boundLightness(ground: Colour): string {
  const isLight = luminance(ground) > 0.18
  const isReadable = (lightness: number) =>
    STEPS.every(
      (turn) => contrast(shownLuminance(lightness, 0.22, turn * 2 * Math.PI), luminance(ground)) >= LEAST_CONTRAST,
    )
  const found = STEPS.find((step) => isReadable(isLight ? 1 - step : step))
  if (found === undefined) throw new Error('No code can be read on this ground.')
  return (isLight ? 1 - found : found).toFixed(2)
}

/** What to set besides `values`, which hold everything that a theme and the application set on the root. */
export function findLegible(values: Values): Record<string, string> {
  const read = (name: string): Colour => {
    const value = values[name] ?? name
    const [, target] = /^var\(--([\w-]+)\)$/.exec(value) ?? []
    return target ? read(target) : parseColour(value)
  }
  const paper = over(read('editorBgColor'), WHITE)
  const readGround = (names: string) => names.split(' on ').reduceRight((below, name) => over(read(name), below), paper)

  const isStrongerThanText = (ink: Colour) => strength(ink, paper) > strength(read('editorColor'), paper)
  const inks = INKS.flatMap(({ inks, grounds }) =>
    Object.entries(inks).map(([ink, colour]) => {
      const found = strengthen(read(colour), grounds.map(readGround))
      // What steps back in a document must not step forward, however faint its text is.
      return [ink, writeColour(grounds === DOCUMENT && isStrongerThanText(found) ? read('editorColor') : found)]
    }),
  )
  const [red, green, blue, alpha] = read('highlightColor')
  const fainter = STEPS.map((step): Colour => [red, green, blue, alpha * (1 - step)])
  const matchGround = fainter.find((colour) => standsOut(read('editorColor'), [over(colour, paper)])) ?? fainter.at(-1)
  return {
    ...Object.fromEntries(inks),
    ...(matchGround && Object.fromEntries(MATCH_GROUNDS.map((name) => [name, writeColour(matchGround)]))),
    'mark-lightness': boundLightness(paper),
    'code-lightness': boundLightness(over(read('codeBlockBgColor'), paper)),
  }
}
