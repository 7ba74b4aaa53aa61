/*
 * Follows a picture from insertion to the address that lands in the document: left as it is,
 * copied, written out from page data, or uploaded. The preferences choose the way, and imageAction
 * or vornaImageAction returns the address. A temporary folder with an open document is built for
 * each test, and fileUtils works on the real disk, so the copies can be read back. Uploads and
 * path suggestions are answered by handlers set on main.invoke.
 */
import './fakeBridge'
import { mkdirSync, mkdtempSync, readdirSync, readFileSync, rmSync, writeFileSync } from 'node:fs'
import { access, copyFile, mkdir, writeFile } from 'node:fs/promises'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import { imageAction, vornaImageAction } from '../../src/renderer/src/components/editorView/images/imageAction'
import { imagePathAutoComplete } from '../../src/renderer/src/components/editorView/images/imagePaths'
import { fileUtils } from '../../src/renderer/src/services/bridge'
import { notification } from '../../src/renderer/src/services/notification'
import { type PreferencesState, usePreferencesStore } from '../../src/renderer/src/store/preferences'
import { useProjectStore } from '../../src/renderer/src/store/project'
import { createProjectRoot } from '../../src/renderer/src/util/projectTree'
import { main } from './fakeBridge'
import { openWindow } from './window'

// Vitest hoists this above the imports, so the code under test gets the fake notify as well.
vi.mock('../../src/renderer/src/services/notification', () => ({
  notification: { name: 'notify', notify: vi.fn(async () => {}), clear: vi.fn() },
}))

let folder = ''
let saved: ReturnType<typeof openWindow>

beforeEach(() => {
  folder = mkdtempSync(join(tmpdir(), 'images-'))
  mkdirSync(join(folder, 'notes/sub'), { recursive: true })
  mkdirSync(join(folder, 'pictures'))
  writeFileSync(join(folder, 'pictures/cat.png'), 'cat')
  // Changes the shared object in place, so modules that have already imported fileUtils use these
  // functions too.
  Object.assign(fileUtils, {
    ensureDir: (path: string) => mkdir(path, { recursive: true }),
    writeFile,
    copy: copyFile,
    // Both the ending and the file's existence count, which is why 'no/such.png' is not taken for
    // a picture.
    isImageFile: async (path: string) => /\.png$/.test(path) && (await exists(path)),
    pathExists: exists,
  })
  saved = openWindow()
  // The extra dot shows that only the last extension is dropped for ${filename}: a.b.md gives the
  // folder all/a.b.
  saved.open(join(folder, 'notes/a.b.md'), 'text')
  usePreferencesStore().$patch({
    // biome-ignore lint/suspicious/noTemplateCurlyInString: this is how a user writes it
    imageFolderPath: join(folder, 'all/${filename}'),
    imageRelativeDirectoryName: 'assets',
  })
})
afterEach(() => rmSync(folder, { recursive: true, force: true }))

/**
 * access() rejects for a missing path, so both outcomes are mapped to a boolean instead of letting
 * it throw.
 */
const exists = (path: string) =>
  access(path).then(
    () => true,
    () => false,
  )
/**
 * A function, since the folder is a new one for each test.
 */
const cat = () => join(folder, 'pictures/cat.png')
const set = (preferences: Partial<PreferencesState>) => usePreferencesStore().SET_USER_PREFERENCE(preferences)

// With 'path' the address stays as written. With 'folder' a web address, a data URL and a missing
// file stay too, as none of them is a local picture that could be copied.
test.each([
  ['path', 'notes/x.png', 'notes/x.png'],
  ['folder', 'https://a.b/c.png', 'https://a.b/c.png'],
  ['folder', 'data:image/png;base64,AAAA', 'data:image/png;base64,AAAA'],
  ['folder', 'no/such.png', 'no/such.png'],
] as const)('%s leaves %s', async (imageInsertAction, image, answer) => {
  set({ imageInsertAction })
  expect(await imageAction(image)).toBe(answer)
})

test('a picture is copied next to the document, and never over another file', async () => {
  set({ imageInsertAction: 'folder', imagePreferRelativeDirectory: true })
  // Both at once: either can be the first.
  const [second, first] = (await Promise.all([imageAction(cat()), imageAction(cat())])).sort()
  // The sort puts '-1.png' before '.png', because '-' comes before '.' in character order. That is
  // why the second name is taken from the array first.
  expect(first).toMatch(/^assets\/[\da-f]{40}\.png$/)
  expect(second).toBe(first?.replace('.png', '-1.png'))
  expect(readFileSync(join(folder, 'notes', second ?? ''), 'utf8')).toBe('cat')
  // What lies there already is named as it is.
  expect(await imageAction(join(folder, 'notes', first ?? ''))).toBe(first)
  // Still two files: naming a picture that already lies in the folder made no third copy.
  expect(readdirSync(join(folder, 'notes/assets'))).toHaveLength(2)
})

test('otherwise into the folder for all, which can be named after the document', async () => {
  set({ imageInsertAction: 'folder', imagePreferRelativeDirectory: false })
  expect(await imageAction(cat())).toMatch(new RegExp(`^${folder}/all/a\\.b/[\\da-f]{40}\\.png$`))
  // An untitled document has no folder to be relative to, so the picture goes to the folder for
  // all even though a relative one is preferred. The part named after the document drops out of
  // the path.
  saved.store.NEW_UNTITLED_TAB({})
  set({ imagePreferRelativeDirectory: true })
  expect(await imageAction(cat())).toMatch(new RegExp(`^${folder}/all/[\\da-f]{40}\\.png$`))
})

test('the folder can be that of the project', async () => {
  saved.open(join(folder, 'notes/sub/c.md'), 'text')
  useProjectStore().projectTree = createProjectRoot(join(folder, 'notes'))
  // With the base 'folder' the assets lie under the project root, notes/assets. Seen from
  // notes/sub/c.md that is ../assets/.
  set({ imageInsertAction: 'folder', imagePreferRelativeDirectory: true, imageRelativeDirectoryBase: 'folder' })
  expect(await imageAction(cat())).toMatch(/^\.\.\/assets\//)
})

test('a file of the page gets the time for a name', async () => {
  // Even with 'path' the File has to be written to disk, since it comes with contents and a name
  // but no path to point to.
  set({ imageInsertAction: 'path', imagePreferRelativeDirectory: true })
  const answer = await imageAction(new File(['dog'], 'dog.png'))
  // Four digits and five groups of two, then the file's own name.
  expect(answer).toMatch(/^assets\/\d{4}(?:-\d\d){5}-dog\.png$/)
  expect(readFileSync(join(folder, 'notes', answer), 'utf8')).toBe('dog')
})

test('a pasted picture becomes a file, unless pictures stay where they are', async () => {
  const src = `data:image/jpeg;base64,${btoa('owl')}`
  // Called anew for each case, so that it meets the preferences and the tab of that moment.
  const paste = () => vornaImageAction({ src, alt: '', title: '' })
  set({ imageInsertAction: 'path' })
  expect(await paste()).toBe(src)
  set({ imageInsertAction: 'folder', imagePreferRelativeDirectory: true })
  expect(readFileSync(join(folder, 'notes', await paste()), 'utf8')).toBe('owl')
  saved.store.NEW_UNTITLED_TAB({})
  const answer = await paste()
  // The ending comes from the data URL's type, image/jpeg becoming .jpg. The address is absolute
  // here, so the file is read without joining it to the notes folder.
  expect(answer).toMatch(new RegExp(`^${folder}/all/\\d{4}(?:-\\d\\d){5}-pasted\\.jpg$`))
  expect(readFileSync(answer, 'utf8')).toBe('owl')
})

test('an upload that fails is told of, and the picture is kept', async () => {
  // One answer for each of the four calls below, in this order: an address, a rejection, an empty
  // answer and a report whose second line is an address.
  const uploadImage = vi
    .fn()
    .mockResolvedValueOnce('https://a.b/cat.png')
    .mockRejectedValueOnce(new Error('<no> way'))
    .mockResolvedValueOnce('')
    .mockResolvedValueOnce('Connecting\nhttps://a.b/cat.png')
  main.invoke['ov::uploader::upload'] = uploadImage
  set({ imageInsertAction: 'upload' })
  expect(await imageAction(cat())).toBe('https://a.b/cat.png')
  expect(uploadImage).toHaveBeenCalledWith({
    pathname: join(folder, 'notes/a.b.md'),
    image: cat(),
    isPath: true,
    preferences: { currentUploader: 'picgo', cliScript: '' },
  })
  // After the failed upload the picture is copied to the folder for all, so the document still
  // gets a usable address.
  expect(await imageAction(cat())).toContain('/all/a.b/')
  // The message is shown as markup, so '<no>' from the error must arrive escaped.
  expect(notification.notify).toHaveBeenCalledWith({
    title: 'Upload Image',
    type: 'warning',
    message: '&lt;no&gt; way',
  })
  // Neither nothing nor a report of several lines is an address.
  for (const wrote of ['nothing', 'Connecting']) {
    expect(await imageAction(cat())).toContain('/all/a.b/')
    const message = expect.stringContaining(wrote)
    expect(notification.notify).toHaveBeenLastCalledWith({ title: 'Upload Image', type: 'warning', message })
  }
})

test('a copy that fails is told of', async () => {
  // The folder for pictures gets the same name as the file written next, so creating it fails with
  // EEXIST.
  set({ imageInsertAction: 'folder', imagePreferRelativeDirectory: true, imageRelativeDirectoryName: 'a.b.md' })
  writeFileSync(join(folder, 'notes/a.b.md'), 'no folder')
  // The failure reaches the caller as a rejection, besides being shown as a notice.
  await expect(vornaImageAction({ src: cat(), alt: '', title: '' })).rejects.toThrow('EEXIST')
  const message = expect.stringContaining('EEXIST')
  expect(notification.notify).toHaveBeenLastCalledWith({ title: 'Image', type: 'warning', message })
})

test('paths are offered with their icons', async () => {
  main.invoke['ov::ask-for-image-auto-path'] = () => [
    { file: 'images', type: 'directory' },
    { file: 'i.png', type: 'image' },
  ]
  // A directory gets a trailing slash in its text, so that typing can go on inside it.
  expect(await imagePathAutoComplete('im')).toEqual([
    { file: 'images', type: 'directory', iconClass: 'icon-folder', text: 'images/' },
    { file: 'i.png', type: 'image', iconClass: 'icon-image', text: 'i.png' },
  ])
})
