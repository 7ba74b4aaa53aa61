/*
 * Starts the application once on a few texts in a temporary folder and examines what assistive
 * technology gets from it. One test reads the browser's accessibility tree, one listens to the
 * announcer, and the last opens one view after the other and lets axe and some checks of its own
 * look at each. All of them share the window and its document, and the last one writes into it, so
 * the test that compares the whole text has to run first. Code for the page is kept as strings,
 * because it is evaluated there and cannot reach variables of this module.
 */
import { mkdirSync, mkdtempSync, readFileSync, writeFileSync } from 'node:fs'
import { createRequire } from 'node:module'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import type { AxeResults } from 'axe-core'
import { afterAll, beforeAll, expect, it } from 'vitest'
import { type Application, endApplications, removeFolder, startApplication } from './application'

/**
 * The checker as source text. It has to be evaluated in a window before `findFaults` can look at
 * that window.
 */
const AXE = readFileSync(createRequire(import.meta.url).resolve('axe-core/axe.min.js'), 'utf8')

/**
 * The first test spells out how this text is heard, word for word, so a change here needs one
 * there.
 */
const DOCUMENT = `# Head *one*

Some **bold** text, $a^2$, :smile:, &copy; and a [link](https://example.org)[^1].

- [ ] a task

| Head |
| ---- |
| cell |

\`\`\`js
code
\`\`\`

$$
b^2
$$

{++added++}{>>AB: why<<} here.

[^1]: Note
`

/** What the tools work on that a click or a hover opens. */
const TOOLS = `A note[^1] and a [target](gone.md) that is gone.

| Head |
| ---- |
| cell |

![A dot](dot.svg)

[^1]: Note
`
const DOT = '<svg xmlns="http://www.w3.org/2000/svg" width="90" height="60"><circle r="50"/></svg>'

let folder: string
let application: Application
const at = (name: string) => join(folder, name)

// The files must be written first, since the application is given their paths when it starts. A
// footnote and a formula on the screen tell that the document has been drawn.
beforeAll(async () => {
  folder = mkdtempSync(join(tmpdir(), 'folivane-accessibility-'))
  mkdirSync(at('data'))
  mkdirSync(at('texts'))
  writeFileSync(at('texts/all.md'), DOCUMENT)
  writeFileSync(at('texts/tools.md'), TOOLS)
  writeFileSync(at('texts/dot.svg'), DOT)
  writeFileSync(
    at('data/preferences.json'),
    JSON.stringify({ theme: 'folivane-day', followSystemTheme: false, autoSave: false }),
  )
  application = await startApplication({ args: [at('texts/all.md'), at('texts')], userData: at('data') })
  await shown('.vn-footnote')
  await shown('.katex')
})
// The application's own data lies in the folder, so it has to end before the folder goes.
afterAll(async () => {
  await endApplications()
  await removeFolder(folder)
})

/**
 * An expression for the page that is true when at least one match is visible, in the document or
 * in a surface's shadow tree. A closed shadow root reads as null and is skipped, so what lies in
 * one is found only after `openDrawnParts`.
 */
const isShown = (selector: string) => `(() => {
  const drawn = [...document.querySelectorAll('runtime-surface')].flatMap(({ shadowRoot }) => shadowRoot ?? [])
  const parts = [document, ...drawn].flatMap((root) => [...root.querySelectorAll(${JSON.stringify(selector)})])
  return parts.some((part) => part.checkVisibility())
})()`
const shown = (selector: string, windowId?: number) =>
  application.until(() => application.evaluate(isShown(selector), windowId))

interface Node {
  nodeId: number
  localName: string
  children?: Node[]
  shadowRoots?: Node[]
}

/** Menus, boxes and choosers are out of the page's reach, and so of the checker's. */
async function openDrawnParts(windowId?: number): Promise<void> {
  // `pierce` lists closed shadow roots too. A depth of 2 ends at the children of the `html`
  // element, so only hosts that stand beside `body` are found, not those further down.
  const { root } = await application.askBrowser<{ root: Node }>('DOM.getDocument', { depth: 2, pierce: true }, windowId)
  const parts = (root.children ?? []).flatMap(({ children = [] }) => children)
  for (const { nodeId } of parts.flatMap(({ shadowRoots = [] }) => shadowRoots)) {
    // A node's number means nothing to scripts; this turns it into an object that a function can
    // be called on.
    const { object } = await application.askBrowser<{ object: { objectId: string } }>(
      'DOM.resolveNode',
      { nodeId },
      windowId,
    )
    // Called with the shadow root as `this`, which the arrow function keeps, so from now on the
    // host's `shadowRoot` answers with it. `configurable` allows the same to be done again.
    await application.askBrowser(
      'Runtime.callFunctionOn',
      {
        objectId: object.objectId,
        functionDeclaration:
          'function () { Object.defineProperty(this.host, "shadowRoot", { get: () => this, configurable: true }) }',
      },
      windowId,
    )
  }
}

/** A list that a text steers leaves the focus there, also when it scrolls. */
const OPTIONS = { resultTypes: ['violations'], rules: { 'scrollable-region-focusable': { enabled: false } } }

/** Hints that their fields cut off. */
const CUT_HINTS = `(part) => {
  const pen = document.createElement('canvas').getContext('2d')
  const isCut = (field) => {
    const { fontSize, fontFamily } = getComputedStyle(field, '::placeholder')
    pen.font = fontSize + ' ' + fontFamily
    return field.clientWidth > 0 && pen.measureText(field.placeholder).width > field.clientWidth
  }
  const fields = document.querySelectorAll(part + ' input:placeholder-shown')
  return [...fields].filter(isCut).map(({ placeholder }) => 'cut off: ' + placeholder)
}`

/** The checker lets these be without one. */
const NAMELESS = ':is([role=tablist], [role=combobox]):not([aria-label])'

/** Within a part of the window, or in all of it, once nothing fades any more. */
async function findFaults(part: string, windowId?: number): Promise<string[]> {
  // The small pictures of the themes are no texts.
  const context = { include: [part], exclude: ['.theme .sample', '.theme .heading'] }
  // Animations are brought to their end, because half-faded colours would be measured as poor
  // contrast. Endless ones are left alone: `finish()` throws on them.
  const { violations, cutHints } = await application.evaluate<Pick<AxeResults, 'violations'> & { cutHints: string[] }>(
    `(async () => {
      for (const animation of document.getAnimations())
        if (animation.effect.getComputedTiming().endTime !== Infinity) animation.finish()
      const { violations } = await axe.run(${JSON.stringify(context)}, ${JSON.stringify(OPTIONS)})
      return { violations, cutHints: (${CUT_HINTS})(${JSON.stringify(part)}) }
    })()`,
    windowId,
  )
  // The part is pasted into a quoted selector, so it must hold no single quote, and no comma
  // either, which would split the selector in two.
  const nameless = await application.evaluate<string[]>(
    `[...document.querySelectorAll('${part} ${NAMELESS}')].map(({ outerHTML }) => 'no name: ' + outerHTML)`,
    windowId,
  )
  // Lesser impacts are let through. There is one entry for each element, not for each rule: a rule
  // that three elements break gives three.
  const serious = violations
    .filter(({ impact }) => impact === 'serious' || impact === 'critical')
    .flatMap(({ id, nodes }) => nodes.map(({ html, failureSummary }) => `${id}: ${html}\n${failureSummary}`))
  return [...serious, ...nameless, ...cutHints]
}

/** The dialog for dropped files is there as long as somebody holds one over the window. */
const DRAG_FILE = `{
  const dataTransfer = new DataTransfer()
  dataTransfer.items.add(new File(['x'], 'a.docx'))
  const drag = () => document.body.dispatchEvent(new DragEvent('dragover', { dataTransfer, bubbles: true }))
  const timer = setInterval(drag, 50)
  addEventListener('keydown', () => clearInterval(timer), { capture: true, once: true })
}`
/**
 * A point just above the first cell, 20 pixels in from its left edge: a cell at 100, 200 gives
 * 120, 192.
 */
const ABOVE_TABLE = `(({ x, y }) => ({ x: x + 20, y: y - 8 }))(
  document.querySelector('.vn-table-cell').getBoundingClientRect()
)`

interface HeardNode {
  nodeId: string
  ignored: boolean
  role?: { value: string }
  name?: { value: string }
  childIds?: string[]
}

it('a text is heard as it is read, without its syntax and each thing once', async () => {
  const { nodes } = await application.askBrowser<{ nodes: HeardNode[] }>('Accessibility.getFullAXTree')
  const byId = new Map(nodes.map((node) => [node.nodeId, node]))
  // Collects texts in reading order. An ignored node says nothing itself, but its children may.
  // The walk stops at a static text, whose children would only repeat it, and an unknown id counts
  // as an ignored node without children.
  const textsIn = ({ ignored, role, name, childIds = [] }: HeardNode): string[] => {
    if (!ignored && role?.value === 'StaticText') return [name?.value ?? '']
    return childIds.flatMap((id) => textsIn(byId.get(id) ?? { nodeId: id, ignored: true }))
  }
  const text = nodes.find(({ role, name }) => role?.value === 'textbox' && name?.value === 'all.md')
  // The pieces are joined without a gap, so anything heard twice, or a stray asterisk of `*one*`,
  // would show up here.
  expect(text && textsIn(text).join('')).toBe(
    'Head oneSome bold text, a^2, smile , © and a link1.a taskHeadcelljscodeb^2addedAB: why  here.1Note',
  )
  const named = nodes.filter(({ ignored }) => !ignored).map(({ role, name }) => `${role?.value} ${name?.value}`)
  expect(named).toEqual(expect.arrayContaining(['checkbox a task', 'columnheader Head', 'cell cell']))
  // What speaks for itself in a cell is not heard with its row and column.
  const cell = nodes.find(({ role }) => role?.value === 'cell')
  // Without a cell in the tree this is undefined, which fails as well.
  expect(cell?.childIds?.filter((id) => !byId.get(id)?.ignored)).toEqual([])
})

// The click lands in the first cell, which is the head, so Tab leads to the one below it. The
// announcement may come a little later, hence the waiting.
it('the cell that Tab leads to is heard with its column', async () => {
  await application.click('.vn-table-cell .vn-content')
  await application.press('Tab')
  const said = "document.querySelector('.announcer').textContent"
  await application.until(async () => (await application.evaluate(said)) === 'Head: cell')
})

it('nothing serious stands in the way of anybody, whatever is open', async () => {
  // Gathers what is found under the name of its view, so that one failure at the end shows all of
  // it and not just the first.
  const faults: Record<string, string[]> = {}
  const look = async (view: string, part: string, windowId?: number) => {
    const found = await findFaults(part, windowId)
    if (found.length > 0) faults[view] = found
  }
  await application.evaluate(AXE)
  await openDrawnParts()
  await look('document', 'html')

  const press = (keys: string) => application.press(keys)
  const menu = (...path: string[]) => application.choose(path)
  // Starts a new paragraph at the end of the document. With an empty text, just that paragraph is
  // left for the keys that follow.
  const write = async (text: string) => {
    for (const key of ['Control+End', 'Enter', 'Enter']) await press(key)
    await application.type(text)
  }
  // The view before this one switched to the source, and `Control+E` switches back. The answer has
  // to be ready before `Control+O` asks for a file.
  const openTools = async () => {
    await press('Control+E')
    await application.answerDialogs([at('texts/tools.md')])
    await press('Control+O')
  }
  const hoverAboveTable = async () =>
    application.hover(await application.evaluate<{ x: number; y: number }>(ABOVE_TABLE))
  // The caret steps before the last colon and the `e` is deleted, which leaves `:smil:` with the
  // caret still inside.
  const writeEmoji = async () => {
    await write(':smile:')
    for (const key of ['ArrowLeft', 'Backspace']) await press(key)
  }
  // The order counts: each view finds the document as the ones before left it, and from "other
  // text" on they work on `tools.md`. The part is both what is waited for and, as a rule, what is
  // checked.
  const views: Array<[view: string, part: string, open: () => Promise<unknown>]> = [
    ['menu', '.layer > .menu', () => menu('View')],
    ['palette', '.command-palette', () => press('Control+Shift+P')],
    ['replace', '.search-bar', () => press('Control+R')],
    ['contents', '.side-bar-toc', () => application.click('.segment:first-child')],
    ['review', '.side-bar-review', () => application.click('.segment:last-child')],
    ['search in folder', '.side-bar-search', () => press('Control+Shift+F')],
    ['about', '.about-dialog', () => menu('Help', 'About')],
    ['rename', '.rename-dialog', () => menu('File', 'Rename')],
    ['export', '.export-settings', () => menu('File', 'Export', 'Export as HTML')],
    ['table', '.rk-insert-table-dialog', () => press('Control+Shift+T')],
    ['initials', '.review-initials-dialog', () => application.click('.tb-mode-option:last-child')],
    ['quick insert', '.vn-quick-insert', () => write('/')],
    ['formats', '.vn-format-picker', () => write('word').then(() => press('Control+Shift+ArrowLeft'))],
    ['image', '.vn-image-selector', () => write('').then(() => press('Control+Shift+I'))],
    ['link', '.vn-link-tools', () => application.hover('.vn-link')],
    ['mark', '.vn-review-tools', () => application.hover('.vn-critic-addition')],
    ['block', '.vn-front-menu', () => application.click('.vn-front-button')],
    ['chooser', '.chooser', () => press('Control+O')],
    ['source', '.source-code', () => press('Control+E')],
    ['other text', '.vn-image-container img', openTools],
    ['table tools', '.vn-table-column-tools', hoverAboveTable],
    ['picture', '.vn-image-toolbar', () => application.click('.vn-image-container img')],
    // The picture was left by Escape.
    ['viewer', '.image-viewer', () => application.click('.vn-image-container img').then(() => press(' '))],
    ['footnote', '.vn-footnote-tool', () => application.click('#noteref-1')],
    ['import', '.import-dialog', () => application.evaluate(DRAG_FILE)],
    ['notice', '.ov-notification', () => application.click('.vn-link', undefined, { modifiers: ['Ctrl'] })],
    ['emoji', '.vn-emoji-picker', writeEmoji],
    ['languages', '.vn-list-picker', () => write('```j')],
    ['question', '.box', () => press('Control+W')],
    ['notice of a tab', '.editor-notifications', async () => writeFileSync(at('texts/tools.md'), 'Others write')],
  ]
  for (const [view, part, open] of views) {
    await open()
    await shown(part)
    // These views are drawn in a shadow tree, which a plain selector from the document does not
    // reach, so the surface is checked instead. The choice goes by the view's name, so mind these
    // words when naming a new one.
    await look(view, /menu|chooser|question/.test(view) ? 'runtime-surface' : part)
    // For the import dialog this key also stops the timer that keeps dragging the file.
    await press('Escape')
    // What is still closing would lie over the window and catch the next view's click.
    await application.until(async () => !(await application.evaluate(isShown('.el-overlay, .layer > .menu, .chooser'))))
  }

  await menu('File', 'Preferences')
  await application.until(async () => (await application.windows()).length > 1)
  // Takes the last window listed for the one just opened.
  const settings = (await application.windows()).at(-1)?.id
  const panes = '.pref-sidebar .category .item'
  await shown(panes, settings)
  // This window has a page of its own, where the checker is not loaded yet.
  await application.evaluate(AXE, settings)
  const count = await application.evaluate<number>(`document.querySelectorAll('${panes}').length`, settings)
  for (let pane = 0; pane < count; pane++) {
    const title = `document.querySelectorAll('${panes}')[${pane}]`
    await application.evaluate(`${title}.click()`, settings)
    await application.until(() => application.evaluate(`${title}.classList.contains('active')`, settings))
    // The first pane is checked with everything around it, which stays the same for the others, so
    // for them the content is enough.
    await look(`settings ${pane + 1}`, pane === 0 ? 'html' : '.pref-content', settings)
  }
  expect(faults).toEqual({})
})
