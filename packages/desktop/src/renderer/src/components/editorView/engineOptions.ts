/** What the engine is told of the preferences, at its start and whenever one of them changes. */
import { pickBy } from 'es-toolkit'
import { de, en, es, fr, type ILocale, type IVornaOptions, ja, ko, pt, tr, Vorna, zhCN, zhTW } from 'vorna'
import { watch } from 'vue'
import { DEFAULT_CODE_FONT_FAMILY, DEFAULT_EDITOR_FONT_FAMILY } from '../../config'
import { desktop, fileUtils, path } from '../../services/bridge'
import { type PreferencesState, usePreferencesStore } from '../../store/preferences'
import { fontFamily } from '../../util/fontFamily'
import { vornaImageAction } from './images/imageAction'
import { shortcutFor } from './toolShortcuts'

/**
 * The keys have to match the language preference letter by letter, region included.
 */
const VORNA_LOCALES: Readonly<Record<string, ILocale>> = {
  en,
  de,
  es,
  fr,
  ja,
  ko,
  pt,
  tr,
  'zh-CN': zhCN,
  'zh-TW': zhTW,
}
/**
 * A language that the table does not have gets English texts: "it" gives en.
 */
export const getVornaLocale = (language: string): ILocale => VORNA_LOCALES[language] ?? en

/**
 * The chosen font stands first and the default ones follow, so that characters it lacks still find
 * a font. With nothing chosen, the defaults stand alone.
 */
const resolveEditorFont = (family: string): string =>
  family ? `${fontFamily(family)}, ${DEFAULT_EDITOR_FONT_FAMILY}` : DEFAULT_EDITOR_FONT_FAMILY
const resolveCodeFont = (family: string): string => `${fontFamily(family)}, ${DEFAULT_CODE_FONT_FAMILY}`

/** By the word in the theme's id: some dark themes suit the light diagrams. */
const diagramThemes = (theme: string) =>
  /dark/i.test(theme) ? { mermaidTheme: 'dark', vegaTheme: 'dark' } : { mermaidTheme: 'default', vegaTheme: 'latimes' }

type Options = Partial<IVornaOptions>
/**
 * Turns the preferences into one or more options. It has to be free of side effects, as it runs
 * again whenever a preference that it reads has changed.
 */
type Source = (preferences: PreferencesState) => Options

/** Options of the same name and meaning as the preference. */
const same =
  <Key extends keyof PreferencesState & keyof IVornaOptions>(key: Key): Source =>
  (preferences) => ({ [key]: preferences[key] })

/** The hint tells of a tool, and promises nothing without it. */
const hasQuickInsert = () => Vorna.plugins.some(({ plugin }) => plugin.pluginName === 'quickInsert')

/** Take effect where the engine reads them next. */
const LIVE: readonly Source[] = [
  same('fontSize'),
  same('lineHeight'),
  ({ editorFontFamily }) => ({ editorFontFamily: resolveEditorFont(editorFontFamily) }),
  same('codeFontSize'),
  ({ codeFontFamily }) => ({ codeFontFamily: resolveCodeFont(codeFontFamily) }),
  same('wrapCodeBlocks'),
  same('preferLooseListItem'),
  same('tabSize'),
  same('frontmatterType'),
  same('bulletListMarker'),
  same('orderListDelimiter'),
  same('autoPairBracket'),
  same('autoPairMarkdownSyntax'),
  same('autoPairQuote'),
  same('trimUnnecessaryCodeBlockEmptyLines'),
  same('autoCheck'),
  ({ hideQuickInsertHint }) => ({ hideQuickInsertHint: hideQuickInsertHint || !hasQuickInsert() }),
  same('hideLinkPopup'),
  ({ spellcheckerEnabled }) => ({ spellcheckEnabled: spellcheckerEnabled }),
  ({ spellcheckerNoUnderline }) => ({ spellcheckHideMarks: spellcheckerNoUnderline }),
]
/** Change what stands in the document already. */
const REDRAWING: readonly Source[] = [
  ({ theme }) => diagramThemes(theme),
  same('sequenceTheme'),
  same('plantumlServer'),
  same('superSubScript'),
  same('footnote'),
  ({ isHtmlEnabled }) => ({ disableHtml: !isHtmlEnabled }),
  same('isGitlabCompatibilityEnabled'),
  same('codeBlockLineNumbers'),
]

/**
 * Answers with an empty text in place of an error, so a paste goes on without a file: on Linux
 * without asking at all, and elsewhere when the call fails or gives something other than a text.
 */
async function guessClipboardFilePath(): Promise<string> {
  if (desktop.process.platform === 'linux') return ''
  try {
    const path: unknown = await desktop.clipboard.guessFilePath()
    return typeof path === 'string' ? path : ''
  } catch {
    return ''
  }
}

/**
 * Merges the parts into one flat object. Should two sources give the same option, the later one
 * wins.
 */
const read = (sources: readonly Source[], preferences: PreferencesState): Options =>
  Object.assign({}, ...sources.map((source) => source(preferences)))

/** A picture that lies in the document's folder goes with it wherever that is moved. */
function besideDocument(file: string): string {
  // Read at each call, as the folder changes with the document. In /notes, the file
  // /notes/img/a.png becomes img/a.png, while /pictures/a.png keeps its full path, and so does
  // every file when there is no folder.
  const folder = globalThis.DIRNAME
  return folder && fileUtils.isChildOfDirectory(folder, file) ? path.relative(folder, file) : file
}

/**
 * The complete set for the start, including what followPreferences later sends through setters of
 * its own: the focus mode and the list indentation. An option added to LIVE or REDRAWING is
 * covered both here and there.
 */
export function buildEngineOptions(markdown: string): Options {
  const preferences = usePreferencesStore()
  return {
    ...read(LIVE, preferences),
    ...read(REDRAWING, preferences),
    markdown,
    focusMode: preferences.focus,
    locale: getVornaLocale(preferences.language),
    listIndentation: preferences.listIndentation,
    imageAction: vornaImageAction,
    clipboardFilePath: guessClipboardFilePath,
    clipboardText: () => desktop.clipboard.readText(),
    getPathForFile: (file) => besideDocument(desktop.fileDrop.getPathForFile(file)),
    shortcutOf: shortcutFor,
  }
}

/** For as long as the calling view is mounted. */
export function followPreferences(engine: Vorna): void {
  // Sends changes only. The watchers do not run at once, so the engine has to be created with
  // buildEngineOptions first.
  const preferences = usePreferencesStore()
  const follow = (sources: readonly Source[], redraws: boolean) =>
    watch(
      () => read(sources, preferences),
      (options, previous) => {
        // The getter makes a new object each time, so this runs even when the options come out the
        // same, and they have to be compared one by one. Going from the theme "dark" to "one-dark"
        // gives the dark diagrams both times, so nothing is sent and nothing is redrawn. The
        // comparison is by identity, so a source that built a new array or object each time would
        // always count as changed.
        const changed = pickBy(options, (value, key) => value !== previous[key])
        if (Object.keys(changed).length > 0) engine.setOptions(changed, redraws)
      },
    )
  // Two watchers, so that a new font size does not redraw the document as a new diagram theme has
  // to.
  follow(LIVE, false)
  follow(REDRAWING, true)
  // These two have methods of their own on the engine and do not go through setOptions.
  watch(
    () => preferences.listIndentation,
    (indentation) => engine.setListIndentation(indentation),
  )
  watch(
    () => preferences.focus,
    (on) => engine.setFocusMode(on),
  )
}
