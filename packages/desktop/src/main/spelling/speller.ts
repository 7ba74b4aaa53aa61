/** One dictionary at work. It blocks while it loads and searches, so it lives in a thread of its own. */
import { readFileSync } from 'node:fs'
import { type Hunspell, loadModule } from 'hunspell-asm'
import type { DictionaryFiles } from './dictionaries'

const SUGGESTIONS = 8

/** The checker compares bytes of UTF-8, while many older dictionaries are in an encoding of their language. */
function readDictionary({ affixes, words }: DictionaryFiles): [affixes: Uint8Array, words: Uint8Array] {
  const rules = readFileSync(affixes)
  const [line, name = 'ISO8859-1'] = /^\uFEFF?SET[ \t]+(\S+)/m.exec(rules.toString('latin1')) ?? []
  const encoding = name.replace(/^ISO-?8859/i, 'ISO-8859').replace(/^microsoft-cp/i, 'windows-')
  if (/^utf-?8$/i.test(encoding)) return [rules, readFileSync(words)]

  const decoder = new TextDecoder(encoding)
  const text = decoder.decode(rules)
  // Letters name the rules where nothing else is said, and those may lie outside ASCII.
  const flags = /^FLAG[ \t]/m.test(text) ? '' : '\nFLAG UTF-8'
  const head = `SET UTF-8${flags}`
  const converted = line ? text.replace(line, head) : `${head}\n${text}`
  return [Buffer.from(converted), Buffer.from(decoder.decode(readFileSync(words)))]
}

const isEnglish = (language: string): boolean => /^en\b/.test(language)

/** A doubled letter or an apostrophe that is missing, or too many, is the likeliest mistake of all. */
const skeleton = (word: string): string =>
  word
    .toLowerCase()
    .replaceAll("'", '')
    .replace(/(.)\1+/gu, '$1')

export class Speller {
  private constructor(
    private readonly language: string,
    private readonly hunspell: Hunspell,
  ) {}

  static async load(language: string, files: DictionaryFiles): Promise<Speller> {
    const factory = await loadModule()
    const [affixes, words] = readDictionary(files)
    const hunspell = factory.create(
      factory.mountBuffer(affixes, `${language}.aff`),
      factory.mountBuffer(words, `${language}.dic`),
    )
    return new Speller(language, hunspell)
  }

  isRight(word: string): boolean {
    return this.forms(word).some((form) => this.hunspell.spell(form))
  }

  /** The likeliest first, with the writer's own apostrophes. */
  suggest(word: string): string[] {
    const isCurly = word.includes('’')
    const plain = word.replaceAll('’', "'")
    const isLikely = (suggestion: string) => skeleton(suggestion) === skeleton(plain)
    const found = this.hunspell.suggest(plain).toSorted((a, b) => Number(isLikely(b)) - Number(isLikely(a)))
    const written = found.map((suggestion) => (isCurly ? suggestion.replaceAll("'", '’') : suggestion))
    return [...new Set(written)].slice(0, SUGGESTIONS)
  }

  /** Dictionaries hold one apostrophe or the other, and English ones no accents, which English can do without. */
  private forms(word: string): string[] {
    const forms = [word]
    if (word.includes('’')) forms.push(word.replaceAll('’', "'"))
    else if (word.includes("'")) forms.push(word.replaceAll("'", '’'))
    const plain = isEnglish(this.language) ? word.normalize('NFD').replace(/\p{M}/gu, '') : word
    if (plain !== word) forms.push(plain.replaceAll('’', "'"))
    return forms
  }
}
