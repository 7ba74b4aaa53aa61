/** The roads by which a document comes into a window that is open already. */
import { mkdirSync, mkdtempSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { afterEach, beforeEach, expect, test } from 'vitest'
import { type Application, endApplications, removeFolder, startApplication } from './application'

let application: Application
let folder: string
const at = (name: string) => join(folder, name)

beforeEach(async () => {
  folder = mkdtempSync(join(tmpdir(), 'folivane-opening-'))
  mkdirSync(at('sub folder'))
  // The link is written encoded: %20 is the space and %25 the percent sign, so it leads to 'sub
  // folder/100%.md'. Decoding it twice would stumble over the bare percent sign.
  writeFileSync(at('start.md'), '# Start\n\n[next](sub%20folder/100%25.md#part-1) and [back](#start)\n')
  writeFileSync(at('sub folder/100%.md'), 'a linked document\n')
  writeFileSync(at('chosen.md'), 'a chosen document\n')
  application = await startApplication({ args: [at('start.md')], userData: at('data') })
  await application.until(() => application.evaluate('document.querySelector("h1") !== null'))
})
afterEach(async () => {
  await endApplications()
  await removeFolder(folder)
})

/**
 * The text goes between single quotes in the page's code, so it must not contain one.
 */
const shows = (text: string) =>
  application.until(() =>
    application.evaluate(`document.querySelector('[contenteditable]').innerText.includes('${text}')`),
  )

test('a link, a dialog and the recent documents open tabs of their window', async () => {
  await application.click('.vn-link', undefined, { modifiers: ['Ctrl'] })
  await shows('a linked document')
  // The answer is laid ready before the command, because the dialog asks for it as soon as it
  // opens.
  await application.answerDialogs([at('chosen.md')])
  await application.choose(['File', 'Open File...'])
  await shows('a chosen document')
  // The linked document reappears, which shows that the chosen one had got a tab of its own and
  // not taken the place of the other.
  await application.choose(['File', 'Close Tab'])
  await shows('a linked document')
  await application.choose(['File', 'Open Recent', at('chosen.md')])
  await shows('a chosen document')
  expect(await application.windows()).toHaveLength(1)
})

test('a link leads to its place in the document, however far, and says so when there is none', async () => {
  // Six hundred paragraphs before each target put it far outside the window. With two equal
  // headings, the part-1 in the link of start.md stands for the second.
  const filler = 'words\n\n'.repeat(600)
  const links = '[name](#mark)\n\n[gone](#nowhere)'
  writeFileSync(
    at('sub folder/100%.md'),
    `${links}\n\n## Part\n\n${filler}## Part\n\n${filler}<a name="mark"></a>\n\nThe end\n`,
  )
  const follow = (selector: string) => application.click(selector, undefined, { modifiers: ['Ctrl'] })
  // Waits for the caret to be in a block with the text, then types there. 'Part' turning into
  // 'XPart' proves that the caret stands right before the words and takes keys. Without a
  // selection the expression is undefined, and the wait goes on.
  const typesAt = async (text: string) => {
    await application.until(() =>
      application.evaluate(
        `getSelection().focusNode?.parentElement.closest('.vn-content')?.textContent.includes('${text}')`,
      ),
    )
    await application.type('X')
    await shows(`X${text}`)
  }
  await follow('.vn-link')
  await typesAt('Part')
  // The links stand at the top, and the last jump has left it far behind.
  await application.press('Control+Home')
  await follow('.vn-group > :first-child .vn-link')
  await typesAt('The end')
  await application.press('Control+Home')
  await follow('.vn-group > :nth-child(2) .vn-link')
  await application.until(() => application.evaluate('document.body.innerText.includes(\'no place "nowhere"\')'))
})

test('a document opens that is let go as soon as the import dialog has come up under it', async () => {
  const data = { items: [], files: [at('chosen.md')], dragOperationsMask: 1 }
  const drag = (type: string) => application.askBrowser('Input.dispatchDragEvent', { type, x: 100, y: 300, data })
  await drag('dragEnter')
  // Each look also keeps the drag going, and the wait ends with the first look that finds the
  // dialog, so that the drop follows at once.
  await application.until(async () => {
    const isShown = await application.evaluate("document.querySelector('.import-dialog') !== null")
    // The dialog goes again where nothing moves for a while.
    if (!isShown) await drag('dragOver')
    return isShown
  })
  await drag('drop')
  await shows('a chosen document')
})
