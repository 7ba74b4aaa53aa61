/**
 * A program of its own for the tests that kill it, take its rights away or fill its disk.
 * `loop <path>` saves one numbered text after the other, and a record of each beside it; `once <path> <text>` saves one and tells how it went.
 */
import { replaceFileSync } from '../../src/main/filesystem/replaceFile'
import { writeFile } from '../../src/main/filesystem/writeFile'

const [, , mode, path = '', text = ''] = process.argv
if (mode === 'loop') {
  for (let number = 0; ; number++) {
    await writeFile(path, `${number}\n${`line of text ${number}\n`.repeat(20_000)}${number}`)
    replaceFileSync(`${path}.json`, JSON.stringify({ number, text: 'record '.repeat(30_000) }))
    if (number === 0) process.stdout.write('ready')
  }
}
await writeFile(path, text.repeat(1000)).then(
  () => process.stdout.write('saved'),
  (error: Error) => process.stdout.write(error.message),
)
