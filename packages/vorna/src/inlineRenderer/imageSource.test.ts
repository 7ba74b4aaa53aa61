/*
 * Pins down how the source of a picture becomes an address. `getImageSrc` is tried against a
 * folder held in the global `DIRNAME`, which the table's cases set before the call; the two
 * encoders are tried on the same sources side by side.
 */
import { afterEach, describe, expect, test } from 'vitest'
import { encodeImagePath, encodeImageSrc, getImageSrc } from './imageSource'

afterEach(() => {
  // Otherwise the folder of the last row would still stand in tests that set none.
  globalThis.DIRNAME = ''
})

describe('where a picture is found', () => {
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
    ['/home/me', 'logo.png#gh-dark-mode-only', 'file:///home/me/logo.png'],
    ['/home/me', 'logo.png =200x100', 'file:///home/me/logo.png'],
    ['/home/me', 'a #1? 50% %C3%BC.png?x', 'file:///home/me/a %231%3F 50%25 %C3%BC.png?x'],
    ['/home/me', 'a.txt', ''],
    ['/home/me', 'https://a.bc', ''],
  ])('in %s: %s', (folder, src, address) => {
    globalThis.DIRNAME = folder
    // A source that is turned down gives an empty address, as `a.txt` does, and still no unknown
    // type.
    expect(getImageSrc(src)).toEqual({ src: address, isUnknownType: false })
  })

  test('a web address without an extension is looked at first', () => {
    expect(getImageSrc('https://a.bc/d')).toEqual({ src: 'https://a.bc/d', isUnknownType: true })
  })
})

test.each([
  ['a (1) #2.png', 'a%20%281%29%20%232.png', 'a%20%281%29%20%232.png'],
  ['what? 100%.png', 'what%3F%20100%25.png', 'what%3f%20100%25.png'],
  // Somebody has encoded it, or the file has that very name.
  ['my%20owl.png', 'my%20owl.png', 'my%2520owl.png'],
  ['a.png?x', 'a.png?x', 'a.png%3fx'],
  ['a\\b.png', 'a\\b.png', 'a%5cb.png'],
  ['https://a.bc/d (1).png?e=%20#f', 'https://a.bc/d%20%281%29.png?e=%20#f', 'https://a.bc/d%20%281%29.png?e=%20#f'],
])('%s as Markdown holds it, and as the path of a file', (src, given, path) => {
  expect(encodeImageSrc(src)).toBe(given)
  // Here the signs of a file name are literal: the "%" in `my%20owl.png` becomes `%25` and the "?"
  // in `a.png?x` becomes `%3f`, while the line above expects both unchanged.
  expect(encodeImagePath(src)).toBe(path)
})
