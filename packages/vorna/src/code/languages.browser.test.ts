/*
 * Checks the catalogue of languages: loading grammars with what they need, searching by typed
 * text, turning aliases into component names, and reading TeX comments. The tests share one
 * highlighter and one set of loaded grammars, so their order matters: the first expects that
 * nothing is loaded yet, and the last loads everything.
 */
import { expect, test } from 'vitest'
import { readColours } from './colours'
import { highlighter } from './highlighter'
import { search } from './languageSearch'
import { langs, loadedLanguages, loadLanguage, transformAliasToOrigin } from './languages'

test('loads a grammar once, after those that it needs', async () => {
  expect(highlighter()).toBeNull()
  // Both calls start before either has finished, and both want cpp, which needs c first.
  const [first, second] = await Promise.all([loadLanguage('c++'), loadLanguage(['cpp', 'nothing', 'css'])])
  expect(first).toEqual([
    { lang: 'c', status: 'loaded' },
    { lang: 'cpp', status: 'loaded' },
  ])
  const cpp = highlighter()?.languages.cpp
  expect(cpp).toBeDefined()
  expect(second).toContainEqual({ lang: 'nothing', status: 'noexist' })
  expect(second).toContainEqual({ lang: 'css', status: 'cached' })
  expect(await loadLanguage('cpp')).toEqual([{ lang: 'cpp', status: 'cached' }])
  // The same object as before, so the grammar was not registered anew.
  expect(highlighter()?.languages.cpp).toBe(cpp)
  await expect(loadLanguage([])).rejects.toThrow('The first parameter should be a list of load languages')
})

test('offers names for what was typed', () => {
  expect(search('c++')[0]?.name).toBe('c++')
  expect(search('javasc').map(({ name }) => name)).toContain('javascript')
  expect(search('a')).toHaveLength(5)
  // Enter takes the first one, so a word that is no language's beginning is left as it is.
  const first = ['text', 'txt', 'math', 'rs', 'none', 'output', 'vue'].map((word) => search(word)[0]?.name ?? '')
  expect(first).toEqual(['text', 'txt', 'math', 'rs', '', '', ''])
  expect(search('')).toEqual([])
  const offered = ['p', 'j', 'r', 'py', 'JS'].map((word) => search(word)[0]?.name)
  // An exact name wins over a common one: "j" stays "j", while "p", which names nothing exactly,
  // gives python by its rank.
  expect(offered).toEqual(['python', 'j', 'r', 'py', 'js'])
  expect(transformAliasToOrigin(['c++', 'html', 'rust', 'nothing'])).toEqual(['cpp', 'markup', 'rust', 'nothing'])
})

test('an escaped percent sign begins no comment in TeX', async () => {
  await loadLanguage('latex')
  const prism = highlighter()
  const comments = (text: string) =>
    prism &&
    readColours(prism, text, 'latex').flatMap(({ kind, length }) => (kind?.path === '/token comment' ? length : []))
  expect(comments('5\\% of x')).toEqual([])
  // The comment is "% y", three characters long.
  expect(comments('x % y')).toEqual([3])
})

test('every language of the catalogue has a grammar', async () => {
  await loadLanguage()
  // Loaded grammars are listed by component name, so an alias such as html has to become markup
  // before the lookup.
  const names = transformAliasToOrigin(langs.map(({ name }) => name))
  expect(names.filter((name) => !loadedLanguages.has(name))).toEqual([])
  expect(loadedLanguages.size).toBe(298)
})
