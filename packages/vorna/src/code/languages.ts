/** The languages that code can be coloured in: their names, and their grammars as they are asked for. */

import { mapValues } from 'es-toolkit'
import { languages as entries } from 'prismjs/components.json'
import getLoader from 'prismjs/dependencies'
import { type Highlighter, loadHighlighter } from './highlighter'

interface ILanguage {
  title?: string
  alias?: string | string[]
  /** Components that must be there before it, that it changes, and that it makes use of. */
  require?: string | string[]
  modify?: string | string[]
  optional?: string | string[]
}

/** A name to offer: that of a component, or one of its aliases. */
export interface ILanguageItem extends ILanguage {
  name: string
}

interface ILoadStatus {
  lang: string
  status: 'noexist' | 'cached' | 'loaded'
}

const listOf = (value: string | readonly string[] | undefined): string[] =>
  value === undefined ? [] : typeof value === 'string' ? [value] : [...value]

// "meta" describes the catalogue itself.
const { meta: _, ...components } = entries
/** Names that people write behind a fence, and the catalogue lacks. */
const MORE_NAMES: Readonly<Record<string, readonly string[]>> = {
  cpp: ['c++', 'h++'],
  latex: ['math'],
  nasm: ['asm'],
  rust: ['rs'],
  'shell-session': ['console'],
}
const languages: Readonly<Record<string, ILanguage>> = {
  // The highlighter has it from the start, and colours nothing.
  plain: { title: 'Plain text', alias: ['plaintext', 'text', 'txt'] },
  ...mapValues(components, (language: ILanguage, name) => ({
    ...language,
    alias: [...listOf(language.alias), ...(MORE_NAMES[name] ?? [])],
  })),
}

/** The components whose grammars can be used. The first five come with the highlighter. */
export const loadedLanguages = new Set(['plain', 'markup', 'css', 'clike', 'javascript'])

export const langs: readonly ILanguageItem[] = Object.entries(languages).flatMap(([component, language]) =>
  [component, ...listOf(language.alias)].map((name) => ({ ...language, name })),
)

const componentsByAlias = new Map<string, string>()
for (const [component, { alias }] of Object.entries(languages)) {
  for (const name of listOf(alias)) if (!componentsByAlias.has(name)) componentsByAlias.set(name, component)
}

/** The component behind each name; a name that nobody knows stays. */
export function transformAliasToOrigin(names: readonly string[]): string[] {
  return names.map((name) => (Object.hasOwn(languages, name) ? name : (componentsByAlias.get(name) ?? name)))
}

/** Whether there is a grammar for the name, loaded or not. */
export function isKnownLanguage(name: string): boolean {
  return Object.hasOwn(languages, name) || componentsByAlias.has(name)
}

type LoadLanguage = (names?: string | readonly string[]) => Promise<ILoadStatus[]>

/** Loads grammars with everything that they need. All languages, if none is named. */
export const loadLanguage: LoadLanguage = async (names) => {
  load ??= initLoadLanguage(await loadHighlighter())
  return load(names)
}
let load: LoadLanguage | null = null

/** Binds the loader to the instance that grammars register with. */
function initLoadLanguage(highlighter: Highlighter): LoadLanguage {
  /** Whoever asks for a grammar that is on its way waits for the same one. */
  const arriving = new Map<string, Promise<void>>()

  async function fetchGrammar(component: string) {
    const { importGrammar } = await import('./grammars')
    delete highlighter.languages[component]
    await importGrammar(component)
    if (component === 'latex') patchLatexEscapedPercent(highlighter)
    loadedLanguages.add(component)
  }

  return async (names) => {
    const wanted = names === undefined || names === '' ? Object.keys(languages) : listOf(names)
    if (wanted.length === 0)
      throw new Error('The first parameter should be a list of load languages or single language.')

    const statuses: ILoadStatus[] = []
    const loadComponent = async (lang: string): Promise<void> => {
      if (!Object.hasOwn(languages, lang)) return void statuses.push({ lang, status: 'noexist' })
      if (loadedLanguages.has(lang)) return void statuses.push({ lang, status: 'cached' })
      const arrival = arriving.get(lang) ?? fetchGrammar(lang).finally(() => arriving.delete(lang))
      arriving.set(lang, arrival)
      await arrival
      statuses.push({ lang, status: 'loaded' })
    }
    const present = [...loadedLanguages, ...Object.keys(highlighter.languages)]
    await getLoader({ languages }, wanted, present).load(loadComponent, {
      series: (before, after) => before.then(after),
      parallel: (loads) => Promise.all(loads).then(() => {}),
    })
    return statuses
  }
}

/** An escaped percent sign begins no comment in TeX. */
function patchLatexEscapedPercent({ languages: { latex } }: Highlighter) {
  if (latex?.comment) latex.comment = { pattern: /(^|[^\\])%.*/m, lookbehind: true }
}
