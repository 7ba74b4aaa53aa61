/*
 * Sends messages as a page would and checks what the desktop services answer: menus, links, paths,
 * commands and image uploads. The handlers are registered once on a fake runtime, and each message
 * goes through receive with a fake window as its sender. Uploads run real shell scripts, which are
 * written into a temporary folder and found either by their path or through a PATH that is
 * narrowed to that folder.
 */
import { chmodSync, mkdtempSync, readdirSync, rmSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { afterAll, afterEach, describe, expect, it, vi } from 'vitest'
import type { PopupMenuItem, UploadRequest } from '../../src/common/records'
import { log } from '../../src/main/logger'
import { parsePicgoOutput } from '../../src/main/services/picgo'
import { registerCmdHandlers, registerShellHandlers, registerWindowHandlers } from '../../src/main/services/shell'
import { registerUploaderHandlers } from '../../src/main/services/uploader'
import { openWindow, receive, runtime } from './fakeDesktop'

// Vitest hoists this call above the imports, so the factory fetches the fake by itself. The
// handlers and the tests then share one runtime object, which is why spying on it below reaches
// the handlers.
vi.mock('../../src/main/runtime', async () => ({ runtime: (await import('./fakeDesktop')).runtime }))
vi.spyOn(log, 'error').mockImplementation(() => {})
registerShellHandlers()
registerCmdHandlers()
registerUploaderHandlers()
registerWindowHandlers()

const folder = mkdtempSync(join(tmpdir(), 'services-'))
// A PATH or TMPDIR that one test replaced must not reach the next.
afterEach(() => vi.unstubAllEnvs())
afterAll(() => rmSync(folder, { recursive: true }))
const script = (name: string, body: string): string => {
  const path = join(folder, name)
  writeFileSync(path, `#!/bin/sh\n${body}\n`)
  // The mode makes the file executable, without which it could not be started as a command.
  chmodSync(path, 0o755)
  return path
}

describe('a page', () => {
  it('shows a menu and hears the choice', async () => {
    const win = openWindow()
    const template: PopupMenuItem[] = [
      { id: 'a', label: 'A' },
      { type: 'separator' },
      { label: 'More', enabled: false, submenu: [{ id: 'b', label: 'B', checked: true }] },
    ]
    await receive(win, 'ov::menu::popup', template, { x: 1, y: 2 })
    const [, separator, more] = win.menu?.items ?? []
    expect([separator?.type, more?.enabled]).toEqual(['separator', false])
    // Clicks the entry b inside the submenu by hand. The page must hear its id together with the
    // id of the window.
    more?.submenu?.items[0]?.click?.({} as never, win)
    expect(win.sent).toEqual([['ov::menu::click', { windowId: win.id, id: 'b' }]])
  })

  it('gets a neutral answer when the desktop fails', async () => {
    const failure = vi.spyOn(runtime.shell, 'openExternal').mockRejectedValue(new Error('no browser'))
    expect(await receive(openWindow(), 'ov::shell::open-external', 'https://example.org')).toBe(false)
    failure.mockRestore()
    const missing = vi.spyOn(runtime.shell, 'openPath').mockRejectedValue(new Error('no such file'))
    expect(await receive(openWindow(), 'ov::shell::open-path', '/nowhere')).toBe('no such file')
    missing.mockRestore()
    // With this folder as the whole PATH, the answer for other does not depend on what the machine
    // has installed.
    vi.stubEnv('PATH', folder)
    script('tool', '')
    const exists = (name: string) => receive(openWindow(), 'ov::cmd::exists', name)
    expect([await exists('tool'), await exists('other')]).toEqual([true, false])
  })
})

describe('an upload', () => {
  // A string stands for a path beside notes.md, and an object with bytes for an image that has no
  // file yet; isPath follows from that.
  const upload = (image: UploadRequest['image'], preferences: Partial<UploadRequest['preferences']> = {}) =>
    receive(openWindow(), 'ov::uploader::upload', {
      pathname: join(folder, 'notes.md'),
      image,
      isPath: typeof image === 'string',
      preferences: { currentUploader: 'picgo', cliScript: '', ...preferences },
    })

  it('hands the file over under exactly its name', async () => {
    // Quotes, a command substitution and backticks would be changed or run if the name went
    // through a shell as text.
    const name = 'a "b" $(c) `d`.png'
    writeFileSync(join(folder, name), '')
    // The angle brackets show exactly what arrived as the argument. The space before them and the
    // line end after them must be gone from the answer.
    const cliScript = script('own', 'printf " <%s>\\n" "$1"')
    expect(await upload(name, { currentUploader: 'cliScript', cliScript })).toBe(`<${join(folder, name)}>`)
    vi.stubEnv('PATH', folder)
    // Reports success only when it is called with u and the path of an existing file.
    script('picgo', 'test "$1" = u -a -f "$2" && echo "[PicGo SUCCESS]: " && echo https://img.example/1.png')
    expect(await upload(name)).toBe('https://img.example/1.png')
    expect(await upload('missing.png')).toBe('missing.png')
  })

  it('leaves nothing behind, and says why it failed', async () => {
    const temporary = mkdtempSync(join(folder, 'tmp-'))
    // On Unix, Node takes its temporary folder from TMPDIR, so whatever the uploads write there
    // can be listed at the end.
    vi.stubEnv('TMPDIR', temporary)
    const image = { data: new Uint8Array([1, 2, 3]), name: 'x.png' }
    const cliScript = script('size', 'wc -c < "$1"; echo "$1"')
    // Three uploads of the same name run at once, and each must get a file of its own. The script
    // answers with the size, 3 bytes, and then the path.
    const answers = await Promise.all([1, 2, 3].map(() => upload(image, { currentUploader: 'cliScript', cliScript })))
    expect(new Set(answers).size).toBe(3)
    for (const answer of answers) expect(answer).toMatch(/^3\n.*\/\d+\.png$/)
    vi.stubEnv('PATH', folder)
    script('picgo', 'echo nothing')
    await expect(upload(image)).rejects.toThrow('PicGo upload error: cannot parse output\nnothing')
    await expect(upload(image, { currentUploader: 'ftp' as never })).rejects.toThrow('Unsupported uploader: ftp')
    await expect(upload(image, { currentUploader: 'cliScript' })).rejects.toThrow()
    // This script never ends by itself, so the upload has to give up over the amount of output.
    const endless = {
      currentUploader: 'cliScript' as const,
      cliScript: script('endless', 'while echo "$0"; do :; done'),
    }
    await expect(upload(image, endless)).rejects.toThrow('stdout')
    // Holds after the successful uploads as well as after all the failed ones.
    expect(readdirSync(temporary)).toEqual([])
  })

  // The rows cover colour codes around the marker, several results of which the last counts, a
  // failed result followed by a plain success line, an address in the url field, and a marker
  // without any address.
  it.each([
    ['\u001b[32m[PicGo SUCCESS]:\u001b[0m \nhttps://a.example/1.png\n', 'https://a.example/1.png'],
    ['{"success":true,"result":["https://a/1","https://a/2"]}', 'https://a/2'],
    ['{"success":false}\r\nUpload success: https://a/3 done', 'https://a/3'],
    ['[PicGo INFO]\n{"success":true,"url":"https://a/4"}', 'https://a/4'],
    ['[PicGo SUCCESS]: none', null],
  ])('finds the address in %j', (output, address) => {
    expect(parsePicgoOutput(output)).toBe(address)
  })
})
