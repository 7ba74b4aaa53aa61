/** What the palette offers: what the menus do, and lists to choose from. It is made anew whenever the palette opens. */
import { sortBy } from 'es-toolkit'
import { COMMANDS, type CommandId } from '../../../common/commands'
import { EXPORT_FORMATS } from '../../../common/exportFormats'
import { docsUrl } from '../../../common/product'
import type { LineEnding, TrailingNewline } from '../../../common/records'
import { takesCommand } from '../../../common/selectionRules'
import { bus, type PaletteCommand } from '../bus'
import { t } from '../i18n'
import { desktop, isMac, isUpdatable } from '../services/bridge'
import { useEditorStore } from '../store/editor'
import { usePreferencesStore } from '../store/preferences'
import { useToolbarStore } from '../store/toolbar'
import { ENCODING_NAME_MAP, getEncodingName } from './encodings'
import { getCommandDescriptionById } from './labels'
import { quickOpen } from './quickOpen'
import { runCommand } from './run'
import { keysOf } from './shortcuts'
import { spellingLanguages } from './spellingLanguages'

const hasDocument = (): boolean => useEditorStore().currentFile !== null

/** As the menus have it. */
function isAvailable(id: CommandId): boolean {
  // Three grades: a command without needs is always available, most needs ask only for an open
  // document, and "text" also asks for the rendered view and a selection that takes the command.
  const { needs } = COMMANDS[id]
  if (needs !== 'text') return !needs || hasDocument()
  return hasDocument() && !usePreferencesStore().sourceCode && takesCommand(id, useToolbarStore().selection)
}

/**
 * Decides whether a command is listed at all, while `isAvailable` decides whether a listed one can
 * be chosen now. The update check and the screenshot go by the platform or installation, whatever
 * the table says of them; the others must tell or ask something and not be kept out by `palette:
 * false`.
 */
const isOffered = (id: CommandId): boolean => {
  const { tells, asks, palette } = COMMANDS[id]
  if (id === 'file.check-update') return isUpdatable()
  return id === 'edit.screenshot' ? isMac : Boolean(tells ?? asks) && palette !== false
}

/**
 * `rest` comes last, so a description given there would win over the label.
 */
const named = (id: string, rest: Partial<PaletteCommand>): PaletteCommand => ({
  id,
  description: getCommandDescriptionById(id),
  ...rest,
})

type Choice = [name: string | number, description: string, execute: () => void, isCurrent?: boolean]

/**
 * The ids of choices are put together from both names: "file.line-ending" and "crlf" give
 * "file.line-ending-crlf".
 */
const choice = (id: string, choices: readonly Choice[], isEnabled?: () => boolean): PaletteCommand =>
  named(id, {
    isEnabled,
    placeholder: t('commandPalette.placeholders.selectOption'),
    choices: choices.map(([name, description, execute, isCurrent]) => ({
      id: `${id}-${name}`,
      description: isCurrent ? t('commandPalette.choices.current', { name: description }) : description,
      execute,
      isCurrent,
    })),
  })

/**
 * Only a filter: the order in the list is that of EXPORT_FORMATS.
 */
const OFFERED_EXPORTS = ['styledHtml', 'pdf', 'docx', 'rtf', 'odt']
/**
 * From 0.625 to 0.625 + 11 * 0.125 = 2. Eighths are exact in binary, so the labels come out as
 * "62.5%" or "75%" without stray digits.
 */
const ZOOM_FACTORS = Array.from({ length: 12 }, (_, step) => 0.625 + step * 0.125)
/**
 * The key is stored as the preference, the value names the text under `menu.theme`.
 */
const OFFERED_THEMES = {
  light: 'rarezazLight',
  dark: 'dark',
  graphite: 'graphiteLight',
  'material-dark': 'materialDark',
  'one-dark': 'oneDark',
  ulysses: 'ulyssesLight',
}

/** How the current document is written. */
function formatChoices(): PaletteCommand[] {
  // Pinia binds actions to their store, so they can be taken out of it like this.
  const { currentFile, SET_ENCODING, SET_LINE_ENDING, SET_TRAILING_NEWLINE } = useEditorStore()
  // Without a document the defaults still give complete lists, but `hasDocument` keeps their
  // entries from being chosen.
  const { encoding, lineEnding, trimTrailingNewline = 0 } = currentFile ?? {}
  const encodings = Object.entries(ENCODING_NAME_MAP).map(([id, name]): Choice => {
    const isCurrent = id === encoding?.encoding && !encoding.isBom
    return [id, name, () => SET_ENCODING(id), isCurrent]
  })
  // A BOM gets its own row, which is the current one and has nothing to do. The plain name below
  // stays unmarked, since choosing it is a change.
  if (encoding?.isBom) encodings.unshift(['bom', getEncodingName(encoding), () => {}, true])
  const ending = (value: LineEnding, isCurrent: boolean): Choice => [
    value,
    t(`commandPalette.choices.${value}`),
    () => SET_LINE_ENDING(value),
    isCurrent,
  ]
  // The name serves twice, for the id and for the key of the text.
  const newline = (name: string, value: TrailingNewline, isCurrent: boolean): Choice => [
    name,
    t(`commandPalette.choices.${name}`),
    () => SET_TRAILING_NEWLINE(value),
    isCurrent,
  ]
  // `sortBy` is stable and puts false before true, so the current encoding moves to the top and
  // the others keep the order of the map.
  return [
    choice('file.change-encoding', sortBy(encodings, [([, , , isCurrent]) => !isCurrent]), hasDocument),
    choice(
      'file.line-ending',
      [ending('crlf', lineEnding === 'crlf'), ending('lf', lineEnding !== 'crlf')],
      hasDocument,
    ),
    choice(
      'file.trailing-newline',
      [
        newline('trimNewlines', 0, trimTrailingNewline === 0),
        newline('singleNewline', 1, trimTrailingNewline === 1),
        newline('disabled', 3, trimTrailingNewline > 1),
      ],
      hasDocument,
    ),
  ]
}

/**
 * The marks of current choices and the texts are fixed as the list is built, whereas `isEnabled`
 * looks at the stores each time it is asked.
 */
function listCommands(): PaletteCommand[] {
  const preferences = usePreferencesStore()
  const visit = (id: string, page: string) =>
    named(id, { execute: () => void desktop.shell.openExternal(docsUrl(page)) })
  // `Object.keys` is typed as plain strings, hence the cast.
  const commands = Object.keys(COMMANDS) as CommandId[]
  const entries = [
    ...commands
      .filter(isOffered)
      .map((id) =>
        named(id, { isEnabled: () => isAvailable(id), execute: () => runCommand(id), shortcut: keysOf(id) }),
      ),
    ...formatChoices(),
    ...(isMac ? [] : [spellingLanguages()]),
    quickOpen(),
    visit('docs.user-guide', 'basics'),
    visit('docs.markdown-syntax', 'markdown-syntax'),
    choice(
      'file.export-file',
      EXPORT_FORMATS.filter(({ type }) => OFFERED_EXPORTS.includes(type)).map(({ type, labelKey }) => [
        type,
        t(labelKey),
        () => bus.emit('showExportDialog', type),
      ]),
      hasDocument,
    ),
    {
      ...choice(
        'file.zoom',
        ZOOM_FACTORS.map((factor) => [factor, `${factor * 100}%`, () => useEditorStore().EDIT_ZOOM(factor)]),
      ),
      shortcut: [isMac ? 'Cmd' : 'Ctrl', 'Scroll'],
    },
    choice(
      'window.change-theme',
      Object.entries(OFFERED_THEMES).map(([id, name]) => [
        id,
        t(`menu.theme.${name}`),
        () => preferences.SET_SINGLE_PREFERENCE({ type: 'theme', value: id }),
      ]),
    ),
    choice(
      'view.text-direction',
      (['ltr', 'rtl'] as const).map((value) => [
        value,
        t(`preferences.editor.misc.textDirection.${value}`),
        () => preferences.SET_SINGLE_PREFERENCE({ type: 'textDirection', value }),
      ]),
    ),
  ]
  // Sorted last and by the translated label, so the order depends on the language. The array is
  // new, so sorting it in place changes nothing shared.
  return entries.sort((one, other) => one.description.localeCompare(other.description))
}

/**
 * `list` is passed as a function, so importing this touches neither stores nor texts.
 */
export const palette: PaletteCommand = { id: '#', description: '#', list: listCommands }
