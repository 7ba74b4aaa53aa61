import { rmSync } from 'node:fs'
import { afterAll, expect, test } from 'vitest'
import { takeLock } from '../src/instance'
import { makeFolder } from './harness'

const folder = makeFolder()
afterAll(() => rmSync(folder, { recursive: true }))

test('a launch that meets an instance on its way out waits for its end, and is the first one then', async () => {
  const refused: string[][] = []
  const leaving = await takeLock(folder, { argv: [], cwd: folder }, ({ argv }) => {
    refused.push(argv)
    if (refused.length === 2) leaving?.close()
    return false
  })
  const next = await takeLock(folder, { argv: ['a.md'], cwd: folder }, () => true)
  expect(refused).toEqual([['a.md'], ['a.md']])
  expect(next).not.toBeNull()
  expect(await takeLock(folder, { argv: ['b.md'], cwd: folder }, () => true)).toBeNull()
  next?.close()
})
