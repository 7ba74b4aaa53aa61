/*
 * Holds the pages' path functions to Node's `posix` module, which serves as the model for each
 * sample and each pair of samples. What that module cannot judge, such as drives, shares and
 * backslashes, is compared with results written out by hand. The working folder is given to
 * `createPath` once, so the model has to be handed the same one.
 */
import { posix } from 'node:path'
import { describe, expect, it } from 'vitest'
import { createPath } from '../../src/common/path'

const cwd = '/home/ada'
const path = createPath(cwd)

describe('path operations of the pages', () => {
  it('follow the rules of POSIX', () => {
    const samples = [
      '',
      '.',
      '..',
      '/',
      'a',
      'a/',
      '/a',
      '/a/',
      '/a/b.md',
      'a/b.c.md',
      './a',
      '../a',
      '/a/../b',
      '/../a',
    ]
    samples.push('/a/.hidden', '.x', '/a/b/..', 'a/..', './', '/a.b/c', 'a.', '..a', 'a/./b/', '//', '/a//')
    for (const a of samples) {
      // The sample stands on both sides so that a failure shows which one it was.
      expect([a, path.normalize(a)]).toEqual([a, posix.normalize(a)])
      expect([a, path.dirname(a)]).toEqual([a, posix.dirname(a)])
      expect([a, path.basename(a), path.basename(a, '.md')]).toEqual([a, posix.basename(a), posix.basename(a, '.md')])
      expect([a, path.extname(a)]).toEqual([a, posix.extname(a)])
      expect([a, path.isAbsolute(a)]).toEqual([a, posix.isAbsolute(a)])
      expect([a, path.parse(a)]).toEqual([a, posix.parse(a)])
      for (const b of samples) {
        expect([a, b, path.join(a, b)]).toEqual([a, b, posix.join(a, b)])
        expect([a, b, path.resolve(a, b)]).toEqual([a, b, posix.resolve(cwd, a, b)])
        // Node would resolve relative samples against the folder of the test run, so both are made
        // absolute from `cwd` first.
        expect([a, b, path.relative(a, b)]).toEqual([
          a,
          b,
          posix.relative(posix.resolve(cwd, a), posix.resolve(cwd, b)),
        ])
      }
    }
  })

  it('understand Windows paths and answer with forward slashes', () => {
    expect(path.dirname('C:\\notes\\a.md')).toBe('C:/notes')
    expect(path.dirname('C:\\a.md')).toBe('C:/')
    expect(path.basename('C:\\notes\\a.md', '.md')).toBe('a')
    expect(path.join('C:\\notes', '..\\b', 'c.md')).toBe('C:/b/c.md')
    // A drive starts afresh as a leading slash does, so "/x" is dropped.
    expect(path.resolve('/x', 'C:\\notes\\')).toBe('C:/notes')
    expect(path.resolve('C:\\', '..')).toBe('C:/')
    // The drive letters match in either case.
    expect(path.relative('C:\\notes', 'c:\\notes\\b\\a.md')).toBe('b/a.md')
    // No relative path leads to another drive, so the target comes back whole.
    expect(path.relative('C:\\notes', 'D:\\a.md')).toBe('D:/a.md')
    expect(path.isAbsolute('C:\\a')).toBe(true)
    expect(path.join('\\\\server\\share\\notes', 'a.md')).toBe('//server/share/notes/a.md')
    // Server and share together are the root, which keeps its final slash as "C:/" does.
    expect(path.dirname('\\\\server\\share\\a.md')).toBe('//server/share/')
  })

  it('leave a backslash in a name alone where it is no separator', () => {
    expect(path.dirname('/notes/a\\b.md')).toBe('/notes')
    expect(path.basename('/notes/a\\b.md')).toBe('a\\b.md')
    expect(path.relative('/notes', '/notes/a\\b.md')).toBe('a\\b.md')
    expect(path.normalize('/notes\\new/')).toBe('/notes\\new/')
    // The backslash stays in the absolute POSIX part, but in the relative part it separates.
    expect(path.resolve('/notes\\new', 'pictures\\a.png')).toBe('/notes\\new/pictures/a.png')
  })
})
