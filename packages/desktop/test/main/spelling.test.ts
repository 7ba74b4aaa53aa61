/*
 * Loads real dictionaries into the speller and stores own words in a temporary folder. English
 * comes from what is found without any extra folder, German from a tiny pair of files written
 * here. The tests with own words go through the disk: one CustomWords writes, and fresh ones made
 * on the same folder must read the same list back.
 */
import { mkdtempSync, readFileSync, rmSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { afterAll, describe, expect, it } from 'vitest'
import { CustomWords } from '../../src/main/spelling/customWords'
import { type DictionaryFiles, findDictionaries } from '../../src/main/spelling/dictionaries'
import { Speller } from '../../src/main/spelling/speller'

const folder = mkdtempSync(join(tmpdir(), 'folivane-spelling-'))
afterAll(() => rmSync(folder, { recursive: true }))

/**
 * The word file begins with the number of its words, as the format asks. Both files are written as
 * latin1, so "ä" is one byte, in agreement with the SET line of the German affixes.
 */
function dictionary(name: string, affixes: string, words: string[]): DictionaryFiles {
  const files = { affixes: join(folder, `${name}.aff`), words: join(folder, `${name}.dic`) }
  writeFileSync(files.affixes, affixes, 'latin1')
  writeFileSync(files.words, `${words.length}\n${words.join('\n')}\n`, 'latin1')
  return files
}

describe('a dictionary', () => {
  it('takes both apostrophes, English words with accents, and suggests as the writer writes', async () => {
    const english = await Speller.load('en-US', findDictionaries([]).get('en-US')!)
    const right = ["don't", 'don’t', 'David’s', 'well-known', 'naïve', 'Café', 'THE']
    expect(right.filter((word) => !english.isRight(word))).toEqual([])
    expect(['teh', 'dosen’t', 'größe'].filter((word) => english.isRight(word))).toEqual([])
    expect(english.suggest('teh')[0]).toBe('the')
    expect(english.suggest('Speling')[0]).toBe('Spelling')
    expect(english.suggest('dont')[0]).toBe("don't")
    expect(english.suggest('dosen’t')[0]).toBe('doesn’t')
  })

  // The flag is itself a letter outside ASCII, so it has to be decoded like the words. Its rule
  // strips nothing and appends "en": "Tür/ä" allows "Tür" and "Türen". The files are named de_DE
  // but are found under de-DE.
  it('of the system may be in an old encoding', async () => {
    dictionary('de_DE', 'SET ISO8859-1\nSFX ä Y 1\nSFX ä 0 en .\n', ['Größe', 'Tür/ä'])
    const german = await Speller.load('de-DE', findDictionaries([folder]).get('de-DE')!)
    expect(['Größe', 'Tür', 'Türen', 'Tur'].map((word) => german.isRight(word))).toEqual([true, true, true, false])
    expect(german.suggest('Grösse')).toEqual(['Größe'])
  })
})

it('own words are stored at once, and are right in every form in which they are written', async () => {
  const words = new CustomWords(folder)
  expect(await words.add('Folivane')).toBe(true)
  expect(await words.add('rock’n’roll')).toBe(true)
  expect(await words.add('two words')).toBe(false)
  // The curly apostrophes are stored as straight ones, and the refused entry with a space leaves
  // no line behind.
  expect(readFileSync(join(folder, 'custom-dictionary.txt'), 'utf8')).toBe("Folivane\nrock'n'roll\n")

  const later = new CustomWords(folder)
  // A capital in the stored word is binding, so "folivane" is wrong while "FOLIVANE" is right. A
  // word stored in small letters may also begin a sentence, as "Rock'n'roll" does.
  const known = ['Folivane', 'FOLIVANE', 'Folivane’s', 'folivane', "Rock'n'roll"].filter((word) => later.has(word))
  expect(known).toEqual(['Folivane', 'FOLIVANE', 'Folivane’s', "Rock'n'roll"])
  expect(await later.remove('Folivane')).toBe(true)
  expect(await later.remove('Folivane')).toBe(false)
  expect(new CustomWords(folder).list()).toEqual(["rock'n'roll"])
})
