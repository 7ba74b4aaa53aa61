/*
 * Gives `readableArchive` small zipped documents that unpack to huge, repetitive XML, and expects
 * null within a limit of processor time. Each archive is built before the measuring starts, so
 * packing does not count.
 */
import { mkdtempSync, rmSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { strToU8, zipSync } from 'fflate'
import { expect, it } from 'vitest'
import { readableArchive } from '../../src/main/conversion/foreignArchive'

/** Of work, in microseconds: other programs can take any time between. */
const MOMENT = 3_000_000

// The openings are never closed: nine million `<w:tbl>` make 63 million characters, and a search
// running to the end from each would take quadratic time.
it.each([
  ['a.docx', 'word/document.xml', '<w:tbl>'.repeat(9_000_000)],
  ['a.docx', 'word/document.xml', `<w:bookmarkStart ${'w:name="_code_1_"'.repeat(60_000)}`],
  ['a.odt', 'content.xml', '<style:style x>'.repeat(6_000_000)],
  ['a.odt', 'content.xml', '<draw:frame x>'.repeat(1_000_000)],
])('%s of a few kilobytes does not hold the windows while its tables are looked for', async (name, part, text) => {
  const folder = mkdtempSync(join(tmpdir(), 'archive-'))
  const path = join(folder, name)
  writeFileSync(path, zipSync({ [part]: strToU8(text) }, { level: 1 }))
  const start = process.cpuUsage()
  expect(await readableArchive(path)).toBeNull()
  // Given the earlier reading, `cpuUsage` returns the difference, here the user time of the whole
  // process.
  expect(process.cpuUsage(start).user).toBeLessThan(MOMENT)
  rmSync(folder, { recursive: true })
})

it('a Word document of a hundred thousand kinds of lists does not hold them either', async () => {
  const folder = mkdtempSync(join(tmpdir(), 'archive-'))
  const path = join(folder, 'a.docx')
  // The 9 is put before the digits: list 7 points to kind 97, while list 10000 points to 910000,
  // which does not exist.
  const kind = (_: unknown, id: number) =>
    `<w:abstractNum w:abstractNumId="${id}"><w:lvlText w:val=" "/></w:abstractNum><w:num w:numId="${id}"><w:abstractNumId w:val="9${id}"/></w:num>`
  const numbering = Array.from({ length: 100_000 }, kind).join('')
  writeFileSync(path, zipSync({ 'word/document.xml': strToU8('<w:p/>'), 'word/numbering.xml': strToU8(numbering) }))
  const start = process.cpuUsage()
  expect(await readableArchive(path)).toBeNull()
  expect(process.cpuUsage(start).user).toBeLessThan(MOMENT)
  rmSync(folder, { recursive: true })
})
