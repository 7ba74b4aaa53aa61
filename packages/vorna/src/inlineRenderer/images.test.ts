/*
 * Checks how a written source becomes an address, read against the global `DIRNAME`, and how one
 * is encoded for Markdown. The folder is emptied after each test, so none inherits another's.
 */
import { afterEach, describe, expect, test } from 'vitest'
import { encodeImageSrc, getImageSrc } from './images'

afterEach(() => {
  globalThis.DIRNAME = ''
})

describe('where a picture is found', () => {
  // Each row is folder, source, address. In the second, `.` is skipped and `..` takes `img` off
  // again, while `?x` stays.
  test.each([
    ['/home/me', 'a.png', 'file:///home/me/a.png'],
    ['/home/me', './img/../a.png?x', 'file:///home/me/a.png?x'],
    ['/home/me/text', '../a%20b.png', 'file:///home/me/a%20b.png'],
    ['C:\\me', 'img\\a.png', 'file://C:/me/img/a.png'],
    ['', 'img/a.png', 'file://img/a.png'],
    ['/home/me', '/b/a.png', 'file:///b/a.png'],
    ['/home/me', 'https://a.bc/d.PNG', 'https://a.bc/d.PNG'],
    ['/home/me', 'file:///b/a.webp', 'file:///b/a.webp'],
    ['/home/me', 'data:image/png;base64,AAAA', 'data:image/png;base64,AAAA'],
    // These mean something else in an address than in the name of a folder.
    ['/100% #1?', 'a.png', 'file:///100%25 %231%3F/a.png'],
    ['/home/me', 'a.txt', ''],
    ['/home/me', 'https://a.bc', ''],
  ])('in %s: %s', (folder, src, address) => {
    globalThis.DIRNAME = folder
    expect(getImageSrc(src)).toEqual({ src: address, isUnknownType: false })
  })

  // The flag makes `loadImage` check the content type before it loads the picture.
  test('a web address without an extension is looked at first', () => {
    expect(getImageSrc('https://a.bc/d')).toEqual({ src: 'https://a.bc/d', isUnknownType: true })
  })
})

// Each sign becomes its hex code; the `%` of an earlier step is not encoded again.
test('a source as Markdown holds it', () => expect(encodeImageSrc('a (1) #2.png')).toBe('a%20%281%29%20%232.png'))
