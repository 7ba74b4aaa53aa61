/**
 * The spell checker of the application's windows. Each window has a language;
 * the user's own words are the same everywhere. No word leaves the machine.
 */
import { setTimeout as sleep } from 'node:timers/promises'
import type { Win } from 'runtime'
import { toLookup } from '../../common/toLookup'
import { app } from '../application'
import { flags } from '../environment'
import { handleMessage, onMessage, push } from '../ipc'
import type { CustomWords } from './customWords'
import { findDictionaries } from './dictionaries'
import { SpellerThread } from './spellerThread'

const isOsx = process.platform === 'darwin'
const FALLBACK = 'en-US'
/** A menu opens without suggestions that take longer: some languages build words as long as sentences. */
const PATIENCE = 1000

interface WindowChecker {
  language: string
  /** The marked word that the next menu is for. Its selected text can hold the syntax of a format. */
  chosen: string
}

export interface Misspelling {
  word: string
  suggestions: string[]
}

export class Spelling {
  private readonly checkers = new Map<Win, WindowChecker>()
  /** By language, while a window uses it. */
  private readonly threads = new Map<string, SpellerThread>()
  private found: ReturnType<typeof findDictionaries> | undefined

  constructor(private readonly customWords: CustomWords) {
    this.listen()
  }

  /** Read when first needed: the folders of the system are none of the start's business. */
  private get dictionaries() {
    this.found ??= findDictionaries()
    return this.found
  }

  private checkerOf(win: Win): WindowChecker {
    const known = this.checkers.get(win)
    if (known) return known
    const checker = {
      language: this.closest(isOsx ? Intl.DateTimeFormat().resolvedOptions().locale : this.preferred),
      chosen: '',
    }
    this.checkers.set(win, checker)
    win.once('closed', () => {
      this.checkers.delete(win)
      this.endUnused()
    })
    return checker
  }

  private get isEnabled(): boolean {
    return app.preferences.getItem('spellcheckerEnabled') && !flags.isSpellcheckerOff
  }

  private get preferred(): string {
    return app.preferences.getItem('spellcheckerLanguage') || FALLBACK
  }

  /** A dictionary of the same language serves where there is none for the country. */
  private closest(language: string): string {
    if (this.dictionaries.has(language)) return language
    const [name] = language.split('-')
    return [...this.dictionaries.keys()].find((other) => other.split('-')[0] === name) ?? language
  }

  private threadFor(language: string): SpellerThread | undefined {
    const running = this.threads.get(language)
    if (running && !running.isReplaceable) return running
    const files = this.dictionaries.get(language)
    if (!files) return undefined
    const thread = new SpellerThread(language, files)
    this.threads.set(language, thread)
    // What was asked while the last one failed was taken for right.
    if (running) this.changed(this.editors.filter((win) => this.getLanguage(win) === language))
    return thread
  }

  /** One that has failed gets another chance as soon as somebody changes something. */
  private endUnused(): void {
    const used = new Set(this.isEnabled ? Array.from(this.checkers.values(), ({ language }) => language) : [])
    for (const [language, thread] of this.threads)
      if (!used.has(language) || thread.isOver) {
        thread.end()
        this.threads.delete(language)
      }
  }

  private get editors(): Win[] {
    return app.windowManager.editorWindows
  }

  private changed(windows: Win[]): void {
    this.endUnused()
    for (const win of windows) push(win, 'ov::spellchecker-changed')
  }

  /** The language that is checked, or "" where nothing is: the checker is off, or its dictionary is missing. */
  private getLanguage(win: Win): string {
    const { language } = this.checkerOf(win)
    return this.isEnabled && this.dictionaries.has(language) ? language : ''
  }

  /** The misspelled ones of the words. */
  async check(win: Win, words: string[]): Promise<string[]> {
    const unknown = words.filter((word) => !this.customWords.has(word))
    const language = this.getLanguage(win)
    return (language && (await this.threadFor(language)?.check(unknown))) || []
  }

  /** Null when the selected text is a right word, or no word at all. */
  async examine(win: Win, text: string): Promise<Misspelling | null> {
    const word = this.checkerOf(win).chosen || text.trim()
    const asked = toLookup(word)
    if (!/^[\p{L}\p{M}'’·-]+$/u.test(asked) || (await this.check(win, [asked])).length === 0) return null
    const suggestions = this.threadFor(this.getLanguage(win))?.suggest(asked) ?? []
    return { word, suggestions: await Promise.race([suggestions, sleep(PATIENCE, [], { ref: false })]) }
  }

  async addToDictionary(word: string): Promise<boolean> {
    const isAdded = await this.customWords.add(word)
    if (isAdded) this.changed(this.editors)
    return isAdded
  }
  private async removeFromDictionary(word: string): Promise<boolean> {
    const isRemoved = await this.customWords.remove(word)
    if (isRemoved) this.changed(this.editors)
    return isRemoved
  }

  private switchLanguage(windows: Win[], language: string): void {
    for (const win of windows) this.checkerOf(win).language = this.closest(language)
    this.changed(windows)
  }

  private getAvailableDictionaries(): string[] {
    if (isOsx) return []
    // The system may have got another one meanwhile.
    this.found = findDictionaries()
    const languages = [...this.dictionaries.keys()]
    return languages.length > 0 ? languages : [FALLBACK]
  }

  private listen(): void {
    handleMessage('ov::spellchecker-check-words', (win, words) => this.check(win, words))
    onMessage('ov::spellchecker-choose-word', (win, word) => {
      this.checkerOf(win).chosen = word
    })
    handleMessage('ov::spellchecker-get-language', (win) => this.getLanguage(win))
    handleMessage('ov::spellchecker-remove-word', (_win, word) => this.removeFromDictionary(word))
    handleMessage('ov::spellchecker-get-custom-dictionary-words', () => this.customWords.list())
    handleMessage('ov::spellchecker-get-available-dictionaries', () => this.getAvailableDictionaries())
    handleMessage('ov::spellchecker-switch-language', (win, language) => this.switchLanguage([win], language))
    app.preferences.on('changed', ({ spellcheckerEnabled, spellcheckerLanguage }) => {
      if (spellcheckerLanguage !== undefined) this.switchLanguage(this.editors, this.preferred)
      else if (spellcheckerEnabled !== undefined) this.changed(this.editors)
    })
  }
}
