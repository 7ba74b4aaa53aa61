/*
 * Checks that Markdown files survive being opened and saved: their bytes, encoding, byte order
 * mark, line endings and trailing newlines. Most tests write bytes to a temporary folder, load
 * them with `loadMarkdownFile`, pass the resulting document through `options` and save it with
 * `writeMarkdownFile`. The save depends on what the load found out, and also on the bytes still in
 * the file, from which unedited or undecodable parts are kept. The remaining tests call the
 * decoding, guessing and title functions directly.
 */
import { execFileSync } from 'node:child_process'
import { mkdtemp, readFile, rm, writeFile as write } from 'node:fs/promises'
import { tmpdir } from 'node:os'
import { basename, join } from 'node:path'
import iconv from 'iconv-lite'
import { afterAll, beforeAll, describe, expect, it } from 'vitest'
import encodings from '../../src/common/data/encodings.json'
import type { LineEnding, RawDocument, SaveOptions } from '../../src/common/records'
import {
  convertLineEndings,
  decodeText,
  encodeOver,
  encodeText,
  getRecommendTitleFromMarkdownString,
  guessEncoding,
  loadMarkdownFile,
  writeMarkdownFile,
} from '../../src/main/filesystem'
import { detectInScript } from '../../src/main/filesystem/detectCharset'

let folder: string
beforeAll(async () => {
  folder = await mkdtemp(join(tmpdir(), 'files-'))
})
afterAll(() => rm(folder, { recursive: true }))

/**
 * Carries from loading to saving what the text alone no longer tells. Without it a CRLF file,
 * whose text is held with plain newlines, could not be written back as it was.
 */
const options = ({ encoding, lineEnding, adjustLineEndingOnSave, trimTrailingNewline }: RawDocument): SaveOptions => ({
  encoding,
  lineEnding,
  adjustLineEndingOnSave,
  trimTrailingNewline,
})

/**
 * Gives each file a name of its own, so that no test finds the bytes of another, which a save
 * would take into account.
 */
let count = 0
async function put(content: string | Buffer): Promise<string> {
  const path = join(folder, `${count++}.md`)
  await write(path, content)
  return path
}

/** What a user does who opens a document and saves it: through both directions of the file layer. */
async function openAndSave(bytes: Buffer, preferred: LineEnding = 'lf', guess = true): Promise<Buffer> {
  const path = await put(bytes)
  const document = await loadMarkdownFile(path, preferred, guess)
  await writeMarkdownFile(path, document.markdown, options(document))
  return readFile(path)
}

/**
 * The keys are encoding names, apart from `utf`, which serves all names that begin so. An encoding
 * added to the preference order needs a sample here, or `sample` returns undefined and its test
 * throws.
 */
const texts: Record<string, string> = {
  utf: '# Ünï – “cödé”\n日本語 😀 𝒳\n',
  ascii: 'Où est le café ?\nIl naît à Noël.\n',
  latin3: 'Ĉiuj homoj estas denaske liberaj.\nĴaŭde ŝi ĝojas.\n',
  iso885915: 'Le cœur coûte 5 €.\nŽena.\n',
  cp1252: 'Le cœur coûte – “5 €”.\n',
  arabic: 'هذا نص بسيط للاختبار\nعنوان\n',
  cp1256: 'هذا نص بسيط للاختبار – €\n',
  latin4: 'Visi cilvēki piedzimst brīvi.\nŠķērslis.\n',
  cp1257: 'Visi cilvēki piedzimst brīvi – šķērslis.\n',
  iso88592: 'Příliš žluťoučký kůň\núpěl ďábelské ódy.\n',
  windows1250: 'Příliš žluťoučký kůň – „ódy“.\n',
  cp866: 'Привет, мир!\nПростой текст.\n',
  iso88595: 'Привет, мир!\nПростой текст.\n',
  koi8r: 'Привет, мир!\nПростой текст.\n',
  koi8u: 'Привіт, світе!\nЇжак і ґава.\n',
  cp1251: 'Привет, мир!\nЭто простой текст — № 5.\n',
  iso885913: 'Põder jõi õlut.\nŠokolaad.\n',
  greek: 'Αυτό είναι ένα απλό κείμενο.\n',
  cp1253: 'Αυτό είναι ένα – απλό κείμενο.\n',
  hebrew: 'זהו טקסט פשוט לבדיקה\n',
  cp1255: 'זהו טקסט – פשוט ₪\n',
  latin5: 'Şu köşe yaz köşesi.\nIğdır.\n',
  cp1254: 'Şu köşe – yaz köşesi €.\n',
  gb2312: '这是一个中文文件。\n没有问题。\n',
  gb18030: '这是一个中文文件。\n没有问题 😀。\n',
  gbk: '這是一個中文文件。\n没有问题。\n',
  big5: '這是一個中文文件。\n沒有問題。\n',
  big5hkscs: '這是一個中文文件。\n佢哋喺邊度?\n',
  shiftjis: '日本語のテキストです。\n表示ソ能。\n',
  eucjp: '日本語のテキストです。\n漢字。\n',
  euckr: '이것은 한국어 문서입니다.\n',
  latin6: 'Allir menn eru bornir frjálsir.\nĐáđđi.\n',
}
const sample = (encoding: string): string => (encoding.startsWith('utf') ? texts.utf! : texts[encoding]!)

describe('bytes come back', () => {
  for (const encoding of encodings.preferenceOrder) {
    it(`in ${encoding}`, async () => {
      // The Unicode encodings and GB18030 are tried with and without a byte order mark, which
      // makes 12 combinations each with two line endings and three file ends. The others have 6.
      const marks = /^(utf|gb18030)/.test(encoding) ? [false, true] : [false]
      // Failures are collected and compared at the end, so one run names each combination that
      // went wrong.
      const changed: string[] = []
      for (const isBom of marks)
        for (const lineEnding of ['lf', 'crlf'] as const)
          for (const end of ['', '\n', '\n\n\n']) {
            // The sample's own trailing newline is removed first, so that the text ends in exactly
            // none, one or three.
            const text = convertLineEndings(sample(encoding).trimEnd() + end, lineEnding)
            // The mark is put in front as a character, which lets the encoder write it in the
            // bytes of the encoding at hand.
            const bytes = Buffer.from(
              iconv.encode((isBom ? '\uFEFF' : '') + text, encoding, { encodeLegacyChars: true }),
            )
            // The guess may be wrong, but the bytes are the user's; and so with the encoding known.
            if (!(await openAndSave(bytes)).equals(bytes)) changed.push(`guessed ${isBom} ${lineEnding} ${end.length}`)
            const path = await put('')
            // The second way saves into an empty file, so nothing can be recovered from old bytes.
            // The text is passed without carriage returns, and `adjustLineEndingOnSave` has to
            // bring them back for CRLF.
            const known = { encoding: { encoding, isBom }, lineEnding, adjustLineEndingOnSave: lineEnding === 'crlf' }
            const markdown = text.replaceAll('\r', '')
            // The value 3 leaves the end of the text alone, whether it has no newline or three.
            await writeMarkdownFile(path, markdown, { ...known, trimTrailingNewline: 3 })
            if (!(await readFile(path)).equals(bytes)) changed.push(`known ${isBom} ${lineEnding} ${end.length}`)
          }
      expect(changed).toEqual([])
    })
  }

  it('when they are no text at all', () => {
    // A fixed seed gives the same bytes in each run, so a failure can be repeated. The product
    // stays far below 2^53 and is therefore exact. The first step gives 7 * 48271 = 337897, whose
    // low eight bits are 233.
    let seed = 7
    const random = () => {
      seed = (seed * 48271) % 2147483647
      return seed & 255
    }
    let opened = 0
    for (let length = 0; length < 600; length++) {
      // Odd lengths lose the control bytes below 32, and so look more like text; even lengths keep
      // all values. After the filter the buffer may be shorter than `length`.
      const lowest = length % 2 ? 32 : 0
      const bytes = Buffer.from(Array.from({ length }, random).filter((byte) => byte >= lowest))
      // What the detector takes for a program or a picture is not opened.
      if (!iconv.encodingExists(guessEncoding(bytes, true).encoding)) continue
      const { text, encoding } = decodeText(bytes, true)
      // Encoding the unchanged text over its original bytes must restore them, even where decoding
      // had to replace something. Hexadecimal makes a difference readable.
      expect(encodeOver(bytes, text, encoding).toString('hex')).toBe(bytes.toString('hex'))
      opened++
    }
    // Without this the test would also pass if nearly all inputs were skipped above.
    expect(opened).toBeGreaterThan(300)
  })

  it('in lines that nobody edited, where a character has two codes', async () => {
    // In Shift JIS as read here, both 8790 and 81e0 stand for `≒`. The text cannot tell which was
    // used, and a plain encoder writes 81e0.
    const old = Buffer.concat([Buffer.from('8790', 'hex'), Buffer.from('\n# '), Buffer.from('8790', 'hex')])
    const path = await put(old)
    const encoding = { encoding: 'shiftjis', isBom: false }
    const plain = { encoding, lineEnding: 'lf', adjustLineEndingOnSave: false, trimTrailingNewline: 3 } as const
    await writeMarkdownFile(path, '≒\n# 1 ≒', plain)
    // The first line is unchanged and keeps 8790. The second was edited, and is encoded anew: `0a
    // 23 20 31 20` for the newline and `# 1 `, then 81e0.
    expect((await readFile(path)).toString('hex')).toBe('87900a23203120' + '81e0')
  })
})

describe('a document', () => {
  // The text in memory uses plain newlines in both cases; `adjustLineEndingOnSave` says whether
  // they are converted on the way out.
  const crlf = { lineEnding: 'crlf', adjustLineEndingOnSave: true } as const
  const lf = { lineEnding: 'lf', adjustLineEndingOnSave: false } as const
  // The preferred ending decides where the file does not: with one LF and one CRLF, or with no
  // line break at all as in `abc`. A leading empty line has no vote beside others, so `\nb\r\n`
  // counts as CRLF and not as mixed. A lone carriage return is an ending when the file has no
  // other kind, and otherwise stays in the text. `trimTrailingNewline` is 0 for no newline at the
  // end, 1 for one, 2 for several and 3 for an empty file.
  const cases: Array<[text: string, preferred: LineEnding, expected: Partial<RawDocument>, saved: string]> = [
    ['a\r\nb\r\n', 'lf', { markdown: 'a\nb\n', ...crlf, trimTrailingNewline: 1 }, 'a\r\nb\r\n'],
    ['a\nb\r\n', 'lf', { markdown: 'a\nb\n', ...lf, isMixedLineEndings: true }, 'a\nb\n'],
    ['a\nb\r\n', 'crlf', { markdown: 'a\nb\n', ...crlf, isMixedLineEndings: true }, 'a\r\nb\r\n'],
    ['\nb\r\n', 'lf', { markdown: '\nb\n', ...crlf, isMixedLineEndings: false }, '\r\nb\r\n'],
    ['\nb', 'crlf', { markdown: '\nb', ...lf, trimTrailingNewline: 0 }, '\nb'],
    ['abc', 'crlf', { markdown: 'abc', ...crlf, trimTrailingNewline: 0 }, 'abc'],
    ['a\rb\r', 'lf', { markdown: 'a\nb\n', lineEnding: 'cr', adjustLineEndingOnSave: true }, 'a\rb\r'],
    ['a\rb\n', 'lf', { markdown: 'a\rb\n', ...lf }, 'a\rb\n'],
    ['', 'lf', { ...lf, trimTrailingNewline: 3 }, ''],
    ['\n', 'crlf', { markdown: '\n', ...lf, trimTrailingNewline: 1 }, '\n'],
    ['x\n\n', 'lf', { trimTrailingNewline: 2 }, 'x\n\n'],
  ]
  it.each(cases)('%j, with %s preferred', async (text, preferred, expected, saved) => {
    const path = await put(text)
    expect(await loadMarkdownFile(path, preferred)).toMatchObject({ pathname: path, ...expected })
    // Saving without an edit restores the bytes, except for mixed endings, which become uniform.
    expect((await openAndSave(Buffer.from(text), preferred)).toString()).toBe(saved)
  })

  it('loses its carriage returns only when line endings are normalised', async () => {
    const path = await put('a\r\nb\r\n')
    const document = await loadMarkdownFile(path, 'lf', true, 0, true)
    // The original ending is still reported, but without adjustment on save the plain newlines
    // reach the disk.
    expect(document).toMatchObject({ lineEnding: 'crlf', adjustLineEndingOnSave: false, trimTrailingNewline: 0 })
    await writeMarkdownFile(path, document.markdown, options(document))
    expect(await readFile(path, 'utf8')).toBe('a\nb\n')
  })

  it('is not saved when its encoding lacks a character', async () => {
    // The last pair is half of a surrogate pair, which UTF-8 cannot represent either. The others
    // are whole characters outside the repertoire of their encoding.
    for (const [encoding, character] of [
      ['cp1252', '中'],
      ['shiftjis', '😀'],
      ['ascii', 'Ω'],
      ['utf8', '\ud83d'],
    ] as const) {
      const path = await put('old')
      const saved = writeMarkdownFile(path, `# Title\n\nsome ${character}\n`, {
        encoding: { encoding, isBom: false },
        lineEnding: 'lf',
        adjustLineEndingOnSave: false,
        trimTrailingNewline: 3,
      })
      await expect(saved).rejects.toThrow(`"${encoding}" encoding cannot hold the character "${character}" in line 3`)
      // The refusal has to come before the file is touched, or the old content would be lost.
      expect(await readFile(path, 'utf8')).toBe('old')
    }
  })

  it('is not saved over bytes that it could not show', async () => {
    // After the mark `fffe` come `6100`, the letter a, and `00d8`, a high surrogate without its
    // partner. The latter can be shown only as U+FFFD.
    const old = Buffer.from('fffe610000d8', 'hex')
    const path = await put(old)
    // Guessing is off, yet the mark still decides for UTF-16.
    const document = await loadMarkdownFile(path, 'lf', false)
    expect(document).toMatchObject({ markdown: 'a\uFFFD', encoding: { encoding: 'utf16le', isBom: true } })
    await expect(writeMarkdownFile(path, `${document.markdown}!`, options(document))).rejects.toThrow('no valid "utf16')
    expect((await readFile(path)).equals(old)).toBe(true)
    // The sign itself is a character like any other.
    const other = await put('caf\uFFFD')
    await writeMarkdownFile(other, 'caf\uFFFD!', options(await loadMarkdownFile(other, 'lf')))
    expect(await readFile(other, 'utf8')).toBe('caf\uFFFD!')
  })

  it('in the default encoding is read in it when nothing is to be guessed', async () => {
    for (const [name, text = ''] of Object.entries(texts)) {
      // `utf` is a key of the samples and no encoding name, so UTF-16 stands in for it, here
      // without a mark that would give it away.
      const encoding = name === 'utf' ? 'utf16le' : name
      const bytes = encodeText(text, { encoding, isBom: false })
      const document = await loadMarkdownFile(await put(bytes), 'lf', false, 2, false, encoding)
      // The encoding is compared along with the text, so that a failure names it.
      expect([encoding, document.markdown]).toEqual([encoding, text])
    }
    // What is no text in it loses nothing.
    const path = await put(Buffer.from('caf\xe9\xff\x81', 'latin1'))
    // In Shift JIS 0xE9 and 0x81 begin two-byte characters, but here one is followed by an invalid
    // second byte and the other by the end of the file.
    const document = await loadMarkdownFile(path, 'lf', false, 2, false, 'shiftjis')
    await writeMarkdownFile(path, document.markdown, options(document))
    expect(await readFile(path, 'latin1')).toBe('caf\xe9\xff\x81')
  })

  it('in UTF-8 keeps bytes that are none, and the file its encoding', async () => {
    // The single byte 0xE9 is `é` in Latin 1 and invalid in UTF-8 before a space. One such byte
    // must not turn the whole file into another encoding.
    const bytes = Buffer.concat([Buffer.from('# Grüße, schöne\n\ncaf'), Buffer.from([0xe9]), Buffer.from(' 日本\n')])
    for (const guess of [true, false]) {
      const path = await put(bytes)
      const document = await loadMarkdownFile(path, 'lf', guess)
      expect(document).toMatchObject({ encoding: { encoding: 'utf8', isBom: false } })
      expect(document.markdown).toContain('Grüße')
      // The edit is in the first line and the stray byte in the third, which has to come back
      // unchanged behind the new `ü`.
      await writeMarkdownFile(path, `ü${document.markdown}`, options(document))
      expect((await readFile(path)).equals(Buffer.concat([Buffer.from('ü'), bytes]))).toBe(true)
    }
  })

  it.skipIf(process.platform === 'win32')('is refused when it is a pipe, which nobody may ever fill', async () => {
    // Opening a pipe for reading waits for a writer, so without a check of the file type the load
    // would hang instead of failing.
    const pipe = join(folder, 'pipe.md')
    execFileSync('mkfifo', [pipe])
    await expect(loadMarkdownFile(pipe, 'lf')).rejects.toThrow('is not a file')
  })

  it('is refused by name when it is no text', async () => {
    // These are the first bytes of a PNG picture. The file gets the ending `.md` all the same, so
    // the content is what has it refused.
    const picture = Buffer.from(
      '89504e470d0a1a0a0000000d49484452000000010000000108060000001f15c4890000000d4944415478',
      'hex',
    )
    const path = await put(picture)
    await expect(loadMarkdownFile(path, 'lf')).rejects.toThrow(`"${basename(path)}" is not a text document`)
    // What a crash or a terminal has left in a note is no reason.
    for (const text of ['Gr\xfc\xdfe\0\0\0', 'a\x01b', `${'m\bm'.repeat(9)}`])
      expect(await loadMarkdownFile(await put(Buffer.from(text, 'latin1')), 'lf')).toHaveProperty('pathname')
  })

  it('gets ".md" and the folders that are missing', async () => {
    const document = await loadMarkdownFile(await put('x'), 'lf')
    // Neither `new` nor `docs` exists, and the name has no extension.
    await writeMarkdownFile(join(folder, 'new', 'docs', 'notes'), 'text', options(document))
    expect(await readFile(join(folder, 'new', 'docs', 'notes.md'), 'utf8')).toBe('text')
  })
})

describe('the encoding', () => {
  const utf16 = (text: string) => Buffer.from(text, 'utf16le')
  // Each row gives the bytes, the encoding to be found and whether there is a mark. Results use
  // the names of the application: text encoded as `cp1250` is reported as `windows1250`, and
  // `cp932` as `shiftjis`. A zero byte alone does not make UTF-16, as the two UTF-8 rows with one
  // show.
  it.each<[string, Buffer, string, boolean]>([
    ['of UTF-8 that looks like GBK', Buffer.from('Ελληνικά 中文'), 'utf8', false],
    ['of an empty file', Buffer.alloc(0), 'utf8', false],
    ['behind a mark', Buffer.from('efbbbf6869', 'hex'), 'utf8', true],
    ['of UTF-32 with a mark', Buffer.from('fffe000068000000', 'hex'), 'utf32le', true],
    ['of UTF-16 without a mark', utf16('# Notes\n'), 'utf16le', false],
    ['of UTF-16 BE without a mark', utf16('# Notes\n').swap16(), 'utf16be', false],
    ['of Russian in UTF-16', utf16('Это текст\n'), 'utf16le', false],
    ['of Chinese in UTF-16 BE', utf16('这是 一个文本\n').swap16(), 'utf16be', false],
    ['of UTF-8 with a zero in it', Buffer.from('Grüße\0 und mehr\n'), 'utf8', false],
    ['of ASCII with a zero in it', Buffer.from('plain text\0 and more\n'), 'utf8', false],
    ['of EUC-JP', iconv.encode('これは天気と家についてのテキストです\n', 'eucjp') as Buffer, 'eucjp', false],
    ['of Czech in Latin 2', iconv.encode('Příliš žluťoučký kůň úpěl\n', 'iso88592') as Buffer, 'iso88592', false],
    ['of Czech in Windows 1250', iconv.encode('Příliš žluťoučký kůň\n', 'cp1250') as Buffer, 'windows1250', false],
    ['of Shift JIS', iconv.encode(texts.shiftjis!, 'shiftjis') as Buffer, 'shiftjis', false],
    ['of Japanese names', iconv.encode('髙橋さんと山﨑さんが出席しました。\n', 'cp932') as Buffer, 'shiftjis', false],
  ])('%s', (_, bytes, encoding, isBom) => {
    expect(guessEncoding(bytes, true)).toEqual({ encoding, isBom })
    // With guessing off a mark is still obeyed, and anything without one counts as UTF-8.
    expect(guessEncoding(bytes, false)).toEqual({ encoding: isBom ? encoding : 'utf8', isBom })
  })

  it('is found without the native detector too', () => {
    // Maps the names used for encoding to those that `detectInScript` answers with. Comparing
    // whole objects shows each wrong guess beside its encoding.
    const names: Record<string, string> = { utf16le: 'UTF-16LE', utf16be: 'UTF-16BE', utf32le: 'UTF-32LE' }
    Object.assign(names, { utf32be: 'UTF-32BE', shiftjis: 'SJS', eucjp: 'EUC-JP', big5: 'Big5', euckr: 'KSC' })
    Object.assign(names, { cp1251: 'CP1251', koi8r: 'KOI8-R', greek: 'Greek', cp1252: 'CP1252' })
    const found = Object.keys(names).map((name) => [name, detectInScript(iconv.encode(sample(name), name) as Buffer)])
    expect(Object.fromEntries(found)).toEqual(names)
  })
})

// The highest level wins, and the first heading among equals: `# A` beats the earlier `## B` and
// the later `# C`. The search is looser than Markdown, since a `#` inside a line and seven in a
// row count too. A marker without text or without a space after it is skipped, and closing signs
// stay in the title.
it.each([
  ['## B\n# A\n# C', 'A'],
  ['### Title ###', 'Title ###'],
  ['see # 5 items', '5 items'],
  ['####### deep', 'deep'],
  ['#   \n#none\n##  two  ', 'two'],
  ['no heading', ''],
])('the title of %j is %j', (markdown, title) => {
  expect(getRecommendTitleFromMarkdownString(markdown)).toBe(title)
})
