/*
 * Starts the application on a sample document and measures in its pages what the styles come to:
 * contrast of text in each theme, colours from custom CSS, the background by day and night, the
 * width of the text and the place of the written line. Each test gets a fresh folder, and `start`
 * writes the preferences there before the application runs. Then keys, clicks and scripts change
 * something, and `until` waits for it to show, because a change reaches the page some time after
 * it was asked for. The first test collects all that can be open before it goes through the
 * themes.
 */
import { mkdirSync, mkdtempSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { afterEach, beforeEach, describe, expect, it } from 'vitest'
import { THEMES } from '../../packages/desktop/src/common/theme'
import house from '../../packages/desktop/src/renderer/src/themes/data/house.json'
import { type Application, endApplications, removeFolder, startApplication } from './application'
import { findFaintText } from './contrast'

const DOCUMENT = `# A document with everything

Text with **strong**, *emphasis*, ~~struck~~, \`code\`, a [link](https://example.org), $a^2$ and :smile:.

> A quote, {++added++} {--deleted--} {~~old~>new~~} {==marked==}{>>a comment<<}

- [x] done
- [ ] open

1. one
   - nested

| Head | Cell |
| :--- | ---: |
| text | 1 |

\`\`\`js
const answer = 42 // a comment
\`\`\`

A footnote[^1], 漢字 and Кириллица.

[^1]: Here.
`
const TOKENS = 'comment punctuation property number string operator function keyword regex inserted deleted'.split(' ')
/** A document shows the colours of its theme as they are, also where they are faint. */
const DOCUMENT_COLOURS = [
  ...['editor-color', 'strong-color', 'em-color', 'link-color', 'list-marker-color', 'blockquote-text-color'],
  ...[1, 2, 3, 4, 5, 6].map((level) => `h${level}-color`),
]
/** What the desktop layer draws its menus and boxes with: out of reach, but not the colours that it is given. */
const DRAWN_PAIRS = ['text surface', 'muted surface', 'bar-text bar-background', 'accent-text accent']
  .map((pair) => {
    // Each pair is ink and paper: `text surface` becomes words in `--rt-text` on `--rt-surface`.
    // The pair is also what is written there, so there is text to measure.
    const [ink, paper] = pair.split(' ')
    return `<i style="color: var(--rt-${ink}); background: var(--rt-${paper})">${pair}</i>`
  })
  .join('')

let folder: string
const at = (name: string) => join(folder, name)
const start = (preferences: object, args: string[] = [at('all.md')]): Promise<Application> => {
  writeFileSync(at('data/preferences.json'), JSON.stringify(preferences))
  return startApplication({ args, userData: at('data') })
}
const shownText = (application: Application, selector: string) =>
  application.until(() => application.evaluate(`document.querySelector(${JSON.stringify(selector)}) !== null`))
/**
 * Gives the form in which computed styles come: `#191a1c` has the pairs 19, 1a and 1c and becomes
 * `rgb(25, 26, 28)`. It needs six digits with the letters in lower case; with capitals or a short
 * form the comparison would fail.
 */
const toRgb = (hex: string): string => {
  const channels = hex.match(/[\da-f]{2}/g)?.map((pair) => Number.parseInt(pair, 16))
  return `rgb(${channels?.join(', ')})`
}
const ground = (application: Application) =>
  application.evaluate<string>('getComputedStyle(document.documentElement).backgroundColor')

beforeEach(() => {
  folder = mkdtempSync(join(tmpdir(), 'folivane-look-'))
  mkdirSync(at('data'))
  writeFileSync(at('all.md'), DOCUMENT)
})
afterEach(async () => {
  await endApplications()
  await removeFolder(folder)
})

describe('the window', () => {
  it('can be read in every theme, with all that can be open', async () => {
    const application = await start({ theme: 'folivane-day', followSystemTheme: false, imageInsertAction: 'upload' })
    const faint: Record<string, string[]> = {}
    /** One thing closes another, but what each looks like can stand side by side. */
    const keepOpen = async (selector: string) => {
      await shownText(application, selector)
      // Animations are brought to their end first, so that the copy is not taken halfway through a
      // fade; one that is cancelled does not stop the rest. The copy stays outside the document,
      // in `kept`, until all of them are put in together.
      await application.evaluate(`(async () => {
        const shown = document.querySelector(${JSON.stringify(selector)})
        await Promise.allSettled(shown.getAnimations({ subtree: true }).map(({ finished }) => finished))
        globalThis.kept = [...(globalThis.kept ?? []), shown.cloneNode(true)]
      })()`)
      await application.press('Escape')
      const isSeen = `document.querySelector(${JSON.stringify(selector)})?.checkVisibility({ opacityProperty: true })`
      // Gone from the document counts as closed too, since the optional call then gives undefined.
      // The next key must not meet a box that is still open.
      await application.until(async () => !(await application.evaluate(isSeen)))
    }
    const readInEveryTheme = async (view: string, settings?: number) => {
      for (const { id, background: windowBackground } of THEMES) {
        await application.evaluate(`desktop.ipc.send('ov::set-user-preference', { theme: '${id}' })`)
        const isWorn = `getComputedStyle(document.documentElement).backgroundColor === '${toRgb(windowBackground)}'`
        // The page wears the theme some time after the message; measured sooner, the colours would
        // be those of the theme before.
        await application.until(() => application.evaluate(isWorn))
        // Themes from `house` get no exceptions, while the others may have faint document colours.
        const given = JSON.stringify(id in house ? [] : DOCUMENT_COLOURS)
        // The source of the function is put into the script and runs in the page, so it can use
        // nothing from its module, neither imports nor constants.
        const found = await application.evaluate<string[]>(`(${findFaintText})(4.5, ${given})`)
        // Only findings make an entry, so the empty object at the end means that nothing faint was
        // found, and a failure names each theme and view at once.
        if (found.length > 0) faint[`${id}, ${view}`] = found
        if (settings === undefined) continue
        await application.until(() => application.evaluate(isWorn, settings))
        const foundThere = await application.evaluate<string[]>(`(${findFaintText})(4.5)`, settings)
        if (foundThere.length > 0) faint[`${id}, preferences`] = foundThere
      }
    }
    await shownText(application, '.vn-footnote')
    // The colours of highlighted code, whatever the language.
    const tokens = TOKENS.map(
      (kind) => `<span class="token ${kind}">${kind} <span class="token line">line </span></span>`,
    ).join('')
    // The document's block has just a few kinds of token, so its content is replaced by one of
    // each, with a `line` token inside.
    await application.evaluate(`document.querySelector('.vn-codeblock-content').innerHTML = ${JSON.stringify(tokens)}`)
    await application.evaluate(`document.body.insertAdjacentHTML('afterbegin', ${JSON.stringify(DRAWN_PAIRS)})`)
    await application.press('Control+a')
    await keepOpen('.vn-format-picker-container')
    await application.press('Control+Shift+p')
    await keepOpen('.command-palette[open]:has([role="option"])')
    await application.click('[data-toolbar-id="exportWord"]')
    await keepOpen('.el-dialog')
    await application.press('Control+f')
    await application.type('text')
    await shownText(application, '.vn-highlight')
    await application.press('Control+,')
    await application.until(async () => (await application.windows()).length === 2)
    const settings = (await application.windows()).at(-1)?.id
    const openPane = async (name: string, part: string) => {
      await application.until(() => application.evaluate("document.querySelector('.category') !== null", settings))
      await application.click(`.category [href="#${name}"]`, settings)
      await application.until(() => application.evaluate(`document.querySelector('${part}') !== null`, settings))
    }
    await openPane('image', '.pref-image-uploader')
    // Not a copy but the element itself: the reference holds it while the general pane takes its
    // place, and it is then added to that pane, so that both are measured in one pass.
    await application.evaluate("globalThis.kept = document.querySelector('.pref-image-uploader')", settings)
    await openPane('general', '.pref-container [role=switch]')
    await application.evaluate("document.querySelector('.pref-container').append(kept)", settings)
    const size = { width: 950, height: 3000, deviceScaleFactor: 1, mobile: false }
    await application.askBrowser('Emulation.setDeviceMetricsOverride', size, settings)
    // Only inside the document do the copies take on the colours of a theme.
    await application.evaluate('document.body.append(...kept)')
    await readInEveryTheme('document', settings)
    await application.evaluate('kept.forEach((copy) => copy.remove())')

    await application.press('Escape')
    await application.press('Control+e')
    await shownText(application, '.source-code .cm-line')
    await readInEveryTheme('source')
    expect(faint).toEqual({})
  })

  it('takes what the user says of an element by its name alone', async () => {
    const names = ['h1', 'p', 'strong', 'em', 'p a', 'p code', 'blockquote', 'li', 'td']
    const customCss = names.map((name) => `${name} { color: rgb(1, 2, 3) }`).join('\n')
    const application = await start({ theme: 'ulysses', followSystemTheme: false, customCss })
    await shownText(application, '.vn-code-block')
    const colour = (name: string) => `getComputedStyle(document.querySelector('.vn-container ${name}')).color`
    // Lists the elements whose colour is not the wanted one, each with its name, so an empty list
    // means that every rule won.
    const others = () =>
      application.evaluate<string[]>(
        `[${names.map((name) => `['${name}', ${colour(name)}]`)}].filter(([, colour]) => colour !== 'rgb(1, 2, 3)')`,
      )
    await application.until(() => application.evaluate("document.getElementById('custom-styles') !== null"))
    expect(await others()).toEqual([])
    await application.quit()
  })

  it('follows the system from light to dark while it is open', async () => {
    // `followSystemTheme` is left unset here, while the other tests turn it off.
    const application = await start({ theme: 'folivane-day' })
    await shownText(application, '.vn-footnote')
    const day = await ground(application)
    expect(day).toBe('rgb(252, 252, 251)')
    await application.setSystemDark(true)
    await application.until(async () => (await ground(application)) === 'rgb(25, 26, 28)')
    expect(await application.evaluate('document.body.className')).toContain('dark')
    await application.setSystemDark(false)
    await application.until(async () => (await ground(application)) === day)
  })

  it('takes the width of the text from focus mode, the page width, then the theme', async () => {
    const application = await start({ theme: 'folivane-day', followSystemTheme: false })
    const width = async (wanted: string) => {
      const read = 'getComputedStyle(document.querySelector(".vn-container")).maxWidth'
      await application.until(async () => (await application.evaluate(read)) === wanted)
    }
    const set = (preferences: object) =>
      application.evaluate(`desktop.ipc.send('ov::set-user-preference', ${JSON.stringify(preferences)})`)
    await width('648px')
    await set({ editorLineWidth: '1000px' })
    await width('1100px')
    // The class is set by hand, so only the stylesheet is tried here. The 1000px are still set,
    // and 672px shows that focus mode goes before them.
    await application.evaluate('document.body.classList.add("ov-focus-mode")')
    await width('672px')
    // Nothing but the text is left.
    const bars = '[...document.querySelectorAll(".editor-tabs, .editor-toolbar, .editor-status-bar")]'
    await application.until(() => application.evaluate(`${bars}.every((bar) => bar.offsetHeight === 0)`))
    await application.evaluate('document.body.classList.remove("ov-focus-mode")')
    await set({ editorLineWidth: '' })
    await width('648px')
  })

  it('keeps the line that is written in its place while focus mode comes and goes', async () => {
    const application = await start({ theme: 'folivane-day', followSystemTheme: false, tabBarVisibility: true })
    await shownText(application, '.vn-footnote')
    await application.press('Control+Home')
    await application.press('ArrowDown')
    // After the window has put right what a frame would show.
    await application.evaluate(`{
      const follow = () => {
        const { port1, port2 } = new MessageChannel()
        port1.onmessage = () => places.push(getSelection().getRangeAt(0).getClientRects()[0].top)
        port2.postMessage(null)
        requestAnimationFrame(follow)
      }
      globalThis.places = []
      follow()
    }`)
    for (const isOn of [true, false]) {
      // Places measured for the last change must not count. The wait below wants the class and
      // more than 40 new places, so the frames after the change are in the list too.
      await application.evaluate('places.length = 0')
      await application.press('Control+Shift+J')
      const isDone = `document.body.classList.contains('ov-focus-mode') === ${isOn} && places.length > 40`
      await application.until(() => application.evaluate(isDone))
      const places = await application.evaluate<number[]>('places')
      // Distances from the place where the line comes to rest, smallest first. The second largest
      // is tested, so one stray reading passes: 0, 1, 1, 30 gives 1, while 0, 1, 20, 30 gives 20
      // and fails.
      const ways = places.map((place) => Math.abs(place - places.at(-1)!)).sort((one, other) => one - other)
      // The change itself can come between a frame and its reading.
      expect(ways.at(-2)).toBeLessThan(3)
    }
  })
})
