import { mkdtemp, readdir, rm } from 'node:fs/promises'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { isRunning } from '../filesystem/replaceFile'

const PREFIX = 'folivane-conversion-'

/** For one conversion. Of an application that was killed meanwhile, the next one clears away what it has left of a text. */
export async function makeWorkFolder(): Promise<string> {
  const folder = tmpdir()
  for (const name of await readdir(folder)) {
    const owner = name.startsWith(PREFIX) && Number.parseInt(name.slice(PREFIX.length), 10)
    if (owner && !isRunning(owner)) await rm(join(folder, name), { recursive: true, force: true }).catch(() => {})
  }
  return mkdtemp(join(folder, `${PREFIX}${process.pid}-`))
}
