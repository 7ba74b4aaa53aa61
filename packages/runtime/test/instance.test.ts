/*
 * Checks the lock by which one launch on a folder becomes the first and later ones hand it their
 * arguments. `takeLock` gives a lock to the first and null to one whose arguments were accepted.
 * The folder is shared, so each test closes its lock at the end.
 */
import { chmodSync, chownSync, rmSync, statSync } from 'node:fs'
import { afterAll, expect, test } from 'vitest'
import { socketPath, takeLock } from '../src/instance'
import { makeFolder } from './harness'

const folder = makeFolder()
afterAll(() => rmSync(folder, { recursive: true }))

test('a launch that meets an instance on its way out waits for its end, and is the first one then', async () => {
  const refused: string[][] = []
  const leaving = await takeLock(folder, { argv: [], cwd: folder }, ({ argv }) => {
    refused.push(argv)
    // The first refusal leaves the lock held, so the launch asks again; the second one closes it,
    // and the next attempt succeeds. That is why `a.md` is noted twice.
    if (refused.length === 2) leaving?.close()
    return false
  })
  const next = await takeLock(folder, { argv: ['a.md'], cwd: folder }, () => true)
  expect(refused).toEqual([['a.md'], ['a.md']])
  expect(next).not.toBeNull()
  expect(await takeLock(folder, { argv: ['b.md'], cwd: folder }, () => true)).toBeNull()
  next?.close()
})

test.skipIf(process.platform === 'win32')("the folder is its user's alone", async () => {
  // Opened to others on purpose, so that 0o700 below can only come from `takeLock`.
  chmodSync(folder, 0o755)
  const first = await takeLock(folder, { argv: [], cwd: folder }, () => true)
  expect(statSync(folder).mode & 0o777).toBe(0o700)
  first?.close()
})

test.runIf(process.getuid?.() === 0)('a launch is told to nobody else', async () => {
  const heard: string[][] = []
  const stranger = await takeLock(folder, { argv: [], cwd: folder }, ({ argv }) => heard.push(argv) > 0)
  // Only root can give the socket to another user, hence the condition on the test.
  chownSync(socketPath(folder), 12_345, 12_345)
  await expect(takeLock(folder, { argv: ['secret.md'], cwd: folder }, () => true)).rejects.toThrow('another user')
  expect(heard).toEqual([])
  stranger?.close()
})
