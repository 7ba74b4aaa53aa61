/** The window's spell checker, as far as the page decides about it. The main process looks the words up. */
import { ipc, isMac } from './bridge'

export class SpellChecker {
  private isProviderAvailable = true

  constructor(
    /** Whether the user wants it. */
    private enabled = true,
    private currentSpellcheckerLanguage = '',
  ) {}

  get isEnabled(): boolean {
    return this.isProviderAvailable && this.enabled
  }

  get lang(): string {
    return this.isEnabled ? this.currentSpellcheckerLanguage : ''
  }
  /** Only remembered: whoever chooses a language sends it. */
  set lang(language: string) {
    this.currentSpellcheckerLanguage = language
  }

  async activateSpellchecker(language: string): Promise<boolean> {
    this.enabled = true
    this.isProviderAvailable = true
    try {
      await ipc.invoke('ov::spellchecker-set-enabled', true)
      return isMac || (await this.switchLanguage(language || this.currentSpellcheckerLanguage))
    } catch (error) {
      this.deactivateSpellchecker()
      throw error
    }
  }

  deactivateSpellchecker(): void {
    this.enabled = false
    this.isProviderAvailable = false
    void ipc.invoke('ov::spellchecker-set-enabled', false)
  }

  /** False while the checker is off. On macOS the system finds the language by itself. */
  async switchLanguage(language: string): Promise<boolean> {
    if (isMac) return true
    if (!language) throw new Error('Expected non-empty language for spell checker.')
    if (!this.isEnabled) return false
    await ipc.invoke('ov::spellchecker-switch-language', language)
    this.currentSpellcheckerLanguage = language
    return true
  }

  static async getAvailableDictionaries(): Promise<string[]> {
    return isMac ? [] : ipc.invoke('ov::spellchecker-get-available-dictionaries')
  }
}
