/*
 * Puts themes, common styles, page width and custom CSS into a real page and reads back what the
 * browser computes. The injecting functions share a few style elements in the document head, found
 * by id, whose order decides which rule wins. Those elements are removed before each test, and
 * tests that add a probe or a paragraph take it away themselves. Several tests apply styles twice
 * in a row, since a leftover of the first call is what they look for.
 */
import './fakeBridge'
import '../../src/renderer/src/styles/index.css'
import { beforeEach, expect, it } from 'vitest'
import { THEMES } from '../../src/common/theme'
import { DEFAULT_CODE_FONT_FAMILY } from '../../src/renderer/src/config'
import house from '../../src/renderer/src/themes/data/house.json'
import palettes from '../../src/renderer/src/themes/data/palettes.json'
import {
  addCommonStyle,
  addCustomStyle,
  addStyles,
  addThemeStyle,
  setEditorWidth,
} from '../../src/renderer/src/themes/inject'

const IDS = ['rk-theme', 'rk-common-style', 'editor-width', 'custom-styles']
const textOf = (id: string) => document.getElementById(id)?.textContent
const variable = (name: string) => getComputedStyle(document.documentElement).getPropertyValue(name)

beforeEach(() => {
  for (const id of IDS) document.getElementById(id)?.remove()
})

/** Those of these values that the page does not have. */
function findOthers(values: Readonly<Record<string, string>>): string[] {
  // Both sides pass through a custom property of the same element, so variables within them are
  // resolved alike. Spaces, quotes and case are then dropped, as they make no difference here.
  const probe = document.createElement('div')
  document.body.append(probe)
  const resolve = (value: string) => {
    probe.style.setProperty('--probe', value)
    return getComputedStyle(probe)
      .getPropertyValue('--probe')
      .replace(/\s|"|'/g, '')
      .toLowerCase()
  }
  // "inherit" stands for no value of its own and is not compared.
  const others = Object.entries(values).filter(
    ([name, value]) => value !== 'inherit' && resolve(`var(--${name})`) !== resolve(value),
  )
  probe.remove()
  return others.map(([name]) => name)
}

it('wears every theme with the values of its tables, and nothing of the one before', async () => {
  const tables: Record<string, Readonly<Record<string, string>>> = {
    ...house,
    ...palettes,
    light: Object.fromEntries(Object.keys(house['folivane-day']).map((name) => [name, variable(name) || 'inherit'])),
  }
  // Going there and back gives a theme different predecessors, so a value left over from one of
  // them would show.
  for (const { id } of [...THEMES, ...THEMES.toReversed()]) {
    await addThemeStyle(id)
    const { chromeBorder: _drawnByRules, ...values } = tables[id] ?? {}
    // A theme without a table would have nothing to compare and would pass unnoticed.
    expect(Object.keys(values).length, id).toBeGreaterThan(20)
    expect(findOthers(values), id).toEqual([])
  }
})

it('lets nobody see through a dialog', async () => {
  const mask = document.createElement('div')
  mask.className = 'el-overlay'
  // The kit lays the dialog into it.
  document.body.append(mask)
  const seenThrough: string[] = []
  for (const { id } of THEMES) {
    await addThemeStyle(id)
    // Opacity applies to an element with all it contains, so a faded mask would fade the dialog
    // too. The ids are gathered so that a failure names each such theme.
    if (getComputedStyle(mask).opacity !== '1') seenThrough.push(id)
  }
  mask.remove()
  expect(seenThrough).toEqual([])
})

it('keeps one element for each purpose, the themes before what the user chose', () => {
  addStyles({ theme: 'folivane-night', codeFontFamily: 'Courier New', codeFontSize: 24, hideScrollbar: true })
  setEditorWidth('60ch')
  addCustomStyle({ customCss: ':root { --themeColor: red }' })
  // The second calls must refill the elements where they stand. Appended anew, the theme would
  // come after the custom CSS and its colour would beat the red.
  addThemeStyle('folivane-day')
  addCommonStyle({ codeFontFamily: 'Courier New', codeFontSize: 24 })
  const ids = [...document.head.querySelectorAll('style')].map(({ id }) => id).filter((id) => IDS.includes(id))
  expect(ids).toEqual(IDS)
  expect(variable('--themeColor')).toBe('red')
  expect(textOf('rk-common-style')).toContain(`font-family: Courier New, ${DEFAULT_CODE_FONT_FAMILY};`)
  // The second call did not ask for hidden scrollbars, so the rule of the first has to be gone.
  expect(textOf('rk-common-style')).not.toContain('scrollbar')
})

it('goes from theme to theme, and lets an unknown one change no colour', () => {
  // The unknown name keeps the background of the night theme but drops the dark class. Then light
  // replaces the colour as well.
  const seen = ['folivane-night', 'nothing', 'light'].map((theme) => {
    addThemeStyle(theme)
    return [variable('--editorBgColor'), document.body.classList.contains('dark')]
  })
  expect(seen).toEqual([
    ['#191a1c', true],
    ['#191a1c', false],
    ['rgba(255, 255, 255, 1)', false],
  ])
  expect(variable('--link-color')).toBe(variable('--linkColor'))
})

it('changes everything at once, also what fades from colour to colour', () => {
  addThemeStyle('folivane-day')
  const text = document.createElement('p')
  text.style.cssText = 'color: var(--editorColor); transition: color 1s'
  document.body.append(text)
  // Reading the colour also makes the browser settle it, and so gives the transition a start.
  // Without suppression the next reading would still be near this first colour.
  expect(getComputedStyle(text).color).toBe('rgb(47, 55, 66)')
  addThemeStyle('folivane-night')
  expect(getComputedStyle(text).color).toBe('rgb(200, 198, 193)')
  text.remove()
})

// Whole numbers in px and percentages are taken and widened by 100px. A fraction, capital letters,
// another unit or nothing at all falls back to 800px.
it.each([
  ['800px', 'calc(100px + 800px)'],
  ['50%', 'calc(100px + 50%)'],
  ['', '800px'],
  ['60.5px', '800px'],
  ['60PX', '800px'],
  ['10em', '800px'],
])('reads the page width %j', (width, shown) => {
  // Sets a valid width first, to show that a refused one brings the default and does not keep the
  // previous width.
  setEditorWidth('70ch')
  setEditorWidth(width)
  expect(variable('--editor-area-width')).toBe(shown)
})

// A word starting with a digit is no CSS identifier, so "Source Sans 3" needs quotes. A quote
// within the name is escaped, which keeps the brace after it part of the name. An empty name
// leaves just the default fonts.
it.each([
  ['Source Sans 3', '"Source Sans 3", '],
  ['a"} body { display: none', '"a\\"} body { display: none", '],
  ['', ''],
])('quotes the font %j where it must', (codeFontFamily, written) => {
  addCommonStyle({ codeFontFamily, codeFontSize: 14 })
  expect(textOf('rk-common-style')).toContain(`font-family: ${written}${DEFAULT_CODE_FONT_FAMILY};`)
})

it.each(['folivane-day', 'dracula', 'light'])('%s takes colours from the user’s own style', async (theme) => {
  await addThemeStyle(theme)
  const text = document.createElement('p')
  text.style.cssText = 'color: var(--accentInk); background: var(--buttonPrimaryGround)'
  document.body.append(text)
  const colours = () => [getComputedStyle(text).color, getComputedStyle(text).backgroundColor]
  // The theme's own colours, to compare with once the user's colour is withdrawn.
  const own = colours()
  addCustomStyle({ customCss: ':root { --themeColor: red }' })
  expect(colours()).toEqual(['rgb(255, 0, 0)', 'rgb(255, 0, 0)'])
  // This text replaces the earlier one and sets no theme colour, so both derived colours must
  // return to those of the theme.
  addCustomStyle({ customCss: 'p { margin: 0 }' })
  expect(colours()).toEqual(own)
  text.remove()
})

it('takes emptied custom styles back at once', () => {
  addCustomStyle({ customCss: 'body { opacity: 0.5 }' })
  // Empty text still has to overwrite the earlier rule, or the body would stay at 0.5.
  addCustomStyle({ customCss: '' })
  expect(getComputedStyle(document.body).opacity).toBe('1')
})
