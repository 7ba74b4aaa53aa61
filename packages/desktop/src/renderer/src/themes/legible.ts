/**
 * Many a theme has text too faint for the ground on which it stands. Its tables stay as they are: this finds what a
 * theme must set besides them so that all of its text can be read. Runs while the pages are built.
 */
type Colour = readonly [red: number, green: number, blue: number, alpha: number]
type Values = Readonly<Record<string, string>>

/** 4.5 to 1 is asked for; the screen rounds. */
const LEAST_CONTRAST = 4.6

const PAPER = ['editorBgColor']
const DOCUMENT = ['editorBgColor', 'editorColor10', 'codeBlockBgColor', 'floatBgColor', 'rgba(255, 222, 90, 0.2)']
const CHROME = ['editorBgColor', 'sideBarBgColor', 'sideBarItemHoverBgColor', 'floatBgColor']

/** Which text stands on which grounds, whatever it is named after. Later ones may refer to those before. */
const TEXTS: ReadonlyArray<{ texts: readonly string[]; grounds: readonly string[] }> = [
  { texts: ['editorColor', 'editorColor80', 'editor-color', 'editor-color-80'], grounds: DOCUMENT },
  { texts: ['h1Color', 'h2Color', 'h3Color', 'h4Color', 'h5Color', 'h6Color', 'listMarkerColor'], grounds: PAPER },
  { texts: ['strongColor', 'emColor', 'linkColor', 'deleteColor'], grounds: ['editorBgColor', 'editorColor04'] },
  { texts: ['blockquoteTextColor', 'blockquote-text-color'], grounds: ['editorBgColor', 'editorColor10'] },
  { texts: ['sideBarTitleColor'], grounds: CHROME },
  { texts: ['buttonFontColor', 'buttonFontColorHover'], grounds: ['buttonBgColor', 'buttonBgColorHover'] },
  // Here the ground gives way.
  { texts: ['buttonPrimaryBgColor', 'buttonPrimaryBgColorHover'], grounds: ['buttonPrimaryFontColor'] },
  { texts: ['buttonPrimaryBgColorActive'], grounds: ['buttonPrimaryFontColor'] },
]

/** Colours that the style sheets have for text alone, and what each is a readable form of. */
const INKS: ReadonlyArray<{ inks: Values; grounds: readonly string[] }> = [
  { inks: { ink60: 'editorColor60', ink50: 'editorColor50' }, grounds: CHROME },
  { inks: { ink40: 'editorColor40', ink30: 'editorColor30' }, grounds: CHROME },
  { inks: { 'ink-50': 'editor-color-50', 'ink-30': 'editor-color-30' }, grounds: DOCUMENT },
  { inks: { 'ink-code': 'editor-color' }, grounds: ['codeBlockBgColor'] },
  { inks: { accentInk: 'themeColor', highlightInk: 'highlightThemeColor' }, grounds: [...CHROME, 'themeColor10'] },
  { inks: { sideBarInk: 'sideBarColor', sideBarQuietInk: 'sideBarTextColor' }, grounds: CHROME },
  { inks: { tabInk: 'sideBarColor', segmentInk: 'sideBarColor', tocDeepInk: 'sideBarColor' }, grounds: CHROME },
  { inks: { fieldInk: 'sideBarTextColor', fieldHintInk: 'sideBarTextColor' }, grounds: [...CHROME, 'inputBgColor'] },
  { inks: { statusBarInk: 'editorColor50', focusMarkerInk: 'editorColor50' }, grounds: PAPER },
  { inks: { floatInk: 'floatFontColor' }, grounds: ['floatBgColor'] },
]

/** Grounds that lie behind text for a while, and that text. */
const WASHES: Values = { highlightColor: 'editorColor80', selectionColor: 'editorColor' }

function parse(css: string): Colour {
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

const write = ([red, green, blue, alpha]: Colour): string =>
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

const standsOut = (text: Colour, grounds: readonly Colour[]): boolean =>
  grounds.every((ground) => contrast(luminance(over(text, ground)), luminance(ground)) >= LEAST_CONTRAST)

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

/** What to set besides `values`, which hold everything that is set on the root. */
export function findLegible(values: Values): Record<string, string> {
  const added: Record<string, string> = {}
  const read = (name: string): Colour => {
    const value = added[name] ?? values[name] ?? name
    const [, target] = /^var\(--([\w-]+)\)$/.exec(value) ?? []
    return target ? read(target) : parse(value)
  }
  const paper = over(read('editorBgColor'), WHITE)
  const readGrounds = (names: readonly string[]) => names.map((name) => over(read(name), paper))

  for (const { texts, grounds } of TEXTS)
    for (const name of texts)
      if (!standsOut(read(name), readGrounds(grounds)))
        added[name] = write(strengthen(read(name), readGrounds(grounds)))
  for (const { inks, grounds } of INKS)
    for (const [ink, source] of Object.entries(inks)) added[ink] = write(strengthen(read(source), readGrounds(grounds)))
  for (const [wash, text] of Object.entries(WASHES)) {
    const [red, green, blue, alpha] = read(wash)
    const fainter = STEPS.map((step): Colour => [red, green, blue, alpha * (1 - step)])
    const found = fainter.find((colour) => standsOut(read(text), [over(colour, paper)]))
    if (found && found !== fainter[0]) added[wash] = write(found)
  }
  return {
    ...added,
    'mark-lightness': boundLightness(paper),
    'code-lightness': boundLightness(over(read('codeBlockBgColor'), paper)),
  }
}
