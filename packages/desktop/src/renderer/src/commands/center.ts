/** Everything that the palette offers, in the user's language and with the user's shortcuts. */
import { defineStore } from 'pinia'
import { markRaw, watch } from 'vue'
import type { Keybindings } from '../../../common/records'
import { bus, type PaletteCommand } from '../bus'
import { locale, t } from '../i18n'
import { ipc } from '../services/bridge'
import { normalizeAccelerator } from '../util/accelerator'
import { getCommandDescriptionById } from './labels'
import { commands } from './table'

/** Of entries that stand in the list of another one. */
const CHOICE_LABEL_KEYS: Readonly<Record<string, string>> = {
  'window.change-theme-light': 'menu.theme.rarezazLight',
  'window.change-theme-dark': 'menu.theme.dark',
  'window.change-theme-graphite': 'menu.theme.graphiteLight',
  'window.change-theme-material-dark': 'menu.theme.materialDark',
  'window.change-theme-one-dark': 'menu.theme.oneDark',
  'window.change-theme-ulysses': 'menu.theme.ulyssesLight',
  'file.export-file-html': 'menu.file.exportHtml',
  'file.export-file-pdf': 'menu.file.exportPdf',
  'file.export-file-docx': 'menu.file.exportDocx',
  'file.export-file-rtf': 'menu.file.exportRtf',
  'file.export-file-odt': 'commands.file.exportFileOdt',
  'view.text-direction-ltr': 'preferences.editor.misc.textDirection.ltr',
  'view.text-direction-rtl': 'preferences.editor.misc.textDirection.rtl',
}

class RootCommand implements PaletteCommand {
  readonly id = '#'
  readonly description = '#'
  readonly subcommandSelectedIndex = -1

  constructor(readonly subcommands: PaletteCommand[] = []) {}

  async run(): Promise<void> {}
  async execute(): Promise<void> {
    throw new Error('Root command.')
  }
  unload(): void {}
}

/** Runs an entry of the root list. Those of its lists belong to their owners. */
export function executeCommand({ subcommands = [] }: PaletteCommand, commandId: string): void {
  const command = subcommands.find(({ id }) => id === commandId)
  if (!command) {
    const message = `Cannot execute command "${commandId}" because it's missing.`
    console.error(message)
    throw new Error(message)
  }
  void command.execute?.()
}

function describe(entries: PaletteCommand[]): void {
  for (const entry of entries) {
    const key = CHOICE_LABEL_KEYS[entry.id]
    const label = key ? t(key) : getCommandDescriptionById(entry.id)
    // Names that are the same in every language, and values, have no text.
    if (label !== entry.id) entry.description = label
    describe(entry.subcommands ?? [])
  }
}

export const useCommandCenterStore = defineStore('commandCenter', {
  state: () => ({
    /** The palette reads its list anew each time, so nobody needs to watch it. */
    rootCommand: markRaw(new RootCommand(commands)),
  }),

  actions: {
    REGISTER_COMMAND(command: PaletteCommand) {
      this.rootCommand.subcommands.push(command)
    },
    SORT_COMMANDS() {
      this.rootCommand.subcommands.sort((a, b) => (a.description ?? '').localeCompare(b.description ?? ''))
    },
    TRANSLATE_COMMANDS() {
      describe(this.rootCommand.subcommands)
      this.SORT_COMMANDS()
    },
    SET_SHORTCUTS(keybindings: Keybindings) {
      for (const entry of this.rootCommand.subcommands) {
        const accelerator = keybindings[entry.id]
        if (accelerator) entry.shortcut = normalizeAccelerator(accelerator)
      }
    },

    LISTEN_COMMAND_CENTER_BUS() {
      this.TRANSLATE_COMMANDS()
      // Later than "language-changed", which does not wait for the texts.
      watch(locale, () => this.TRANSLATE_COMMANDS(), { flush: 'sync' })
      bus.on('cmd::sort-commands', () => this.SORT_COMMANDS())
      ipc.on('ov::keybindings-response', (_event, keybindings) => this.SET_SHORTCUTS(keybindings))
      bus.on('cmd::register-command', (command) => this.REGISTER_COMMAND(command))
      bus.on('cmd::execute', (id) => executeCommand(this.rootCommand, id))
    },
  },
})
