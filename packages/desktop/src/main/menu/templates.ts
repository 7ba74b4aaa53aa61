/** The menus of the windows, for the present language, keys and preferences. */
import type { MenuItemTemplate, MenuTemplate, Win } from 'runtime'
import { EXPORT_FORMATS } from '../../common/exportFormats'
import { PAGE_WIDTHS } from '../../common/pageWidth'
import { docsUrl, PRODUCT } from '../../common/product'
import type { LineEnding } from '../../common/records'
import { shownName } from '../../common/shownName'
import { isDarkThemeId, THEMES } from '../../common/theme'
import { app } from '../application'
import { tell } from '../commands'
import { sendToFirstResponder } from '../commands/macApplications'
import { openFileOrFolder } from '../documents/open'
import { flags } from '../environment'
import { runtime } from '../runtime'
import { computeIsUpdatable } from '../services/bootInfo'
import { commandsOf, createItems, item, LINE, labelOf, type MenuSources } from './items'

/**
 * The recent documents stand apart from the other sources because configureMenu alone lists them;
 * it splits them off and hands the rest to createItems.
 */
export interface MenuContext extends MenuSources {
  /**
   * Full paths, listed in the order given. An empty list leaves only the clearing item in its
   * submenu, greyed out.
   */
  recentDocuments: readonly string[]
}

/**
 * Entries written as "isMac && x" become false elsewhere, and items drops what is false, so one
 * list serves all platforms.
 */
const isMac = process.platform === 'darwin'

/** Labels mark access keys with "&", which names of files can hold. */
const asLabel = (text: string): string => text.replaceAll('&', '&&')

/**
 * Gives back an action, so the address is settled while the menu is built and opened only at a
 * click.
 */
const visit = (address: string) => () => runtime.shell.openExternal(address)
const about = tell(['ov::about-dialog'])

/**
 * Taken from what createItems returns, so that the two menus below are built with the same keys
 * and preferences as the menu bar around them.
 */
type Items = ReturnType<typeof createItems>

/**
 * Used for document windows on a Mac and for the preferences window. The three commands with a
 * second argument take a label of this menu in place of the one from their table; the two bare ids
 * keep theirs.
 */
const applicationMenu = ({ command, submenu }: Items): MenuItemTemplate =>
  submenu('menu.orvella.title', [
    item('menu.orvella.about', about),
    command('file.check-update', 'menu.orvella.checkUpdates'),
    command('file.preferences', 'menu.orvella.preferences'),
    LINE,
    'ov.hide',
    'ov.hide-others',
    item('menu.orvella.showAll', () => sendToFirstResponder('unhideAllApplications:')),
    LINE,
    command('file.quit', 'menu.orvella.quit'),
  ])

/**
 * The update entry is spread into the list, not nested: items would flatten an inner array but
 * leave its id a bare string instead of making a command of it. On a Mac the update and about
 * entries also stand in the application menu, and the about entry is left out here.
 */
const helpMenu = ({ submenu }: Items): MenuItemTemplate =>
  submenu('menu.help.help', [
    item('menu.help.markdownReference', visit(docsUrl('markdown-syntax'))),
    item('menu.help.changelog', visit(PRODUCT.releasesUrl)),
    LINE,
    item('menu.help.website', visit(PRODUCT.homepage)),
    LINE,
    item('menu.help.askQuestion', visit(PRODUCT.discussionsUrl)),
    item('menu.help.reportBug', visit(PRODUCT.issuesUrl)),
    item('menu.help.viewSource', visit(PRODUCT.repoUrl)),
    LINE,
    item('menu.help.license', visit(PRODUCT.licenseUrl)),
    ...(computeIsUpdatable() ? ([LINE, 'file.check-update'] as const) : []),
    !isMac && LINE,
    !isMac && item('menu.help.about', about),
  ])

/**
 * Labels, keys, preferences and recent documents are read once, while the template is built, so a
 * change in any of them shows only in a menu built anew. Marks of commands and of line endings are
 * not set here: they depend on the page, and showReports brings them in afterwards by the ids of
 * the items.
 */
export function configureMenu({ recentDocuments, ...sources }: MenuContext): MenuTemplate {
  const make = createItems(sources)
  const { command, items, submenu, toggle, choice } = make
  // Decides two things in the theme menu: while the system's theme is followed, each theme is
  // greyed out and a disabled line is added that says why.
  const { followSystemTheme } = sources.preferences
  const hasRecent = recentDocuments.length > 0
  // Splits the one table of themes over two submenus. Each item compares its id with the same
  // preference, so a dark theme in use leaves the whole light submenu without a mark.
  const themes = (isDark: boolean) =>
    THEMES.filter(({ id }) => isDarkThemeId(id) === isDark).map(({ id, labelKey }) =>
      choice('theme', id, labelKey, { enabled: !followSystemTheme }),
    )
  // Not made with choice, since a line ending belongs to the document in the page and is no
  // preference. The value serves as the id because showReports marks the item whose id equals the
  // reported line ending, for example "lf".
  const lineEnding = (value: LineEnding, labelKey: string) => {
    const choose = (win: Win) => {
      tell(['ov::set-line-ending', value])(win)
      // The click has already moved the mark, whether or not the page follows, so the owner of the
      // menu is told, just as after a command.
      sources.clicked?.(win)
    }
    return item(labelKey, choose, { id: value, type: 'radio' })
  }

  // Each submenu resolves its own entries, so this outer call has only finished templates and
  // false to deal with. The application menu must come first, where macOS expects it. Two ids
  // matter further down: "review" lets showReports enable or disable that submenu as a whole, and
  // the page widths replace the id and type that choice would give them.
  return items([
    isMac && applicationMenu(make),
    submenu('menu.file.file', [
      'file.new-tab',
      'file.new-window',
      LINE,
      'file.open-file',
      'file.open-folder',
      submenu('menu.file.openRecent', [
        ...recentDocuments.map((path) => ({
          label: asLabel(shownName(path)),
          // Opens the path itself, never the label, in which "R&D.md" has become "R&&D.md". The
          // item is written out because the item helper would look its label up as a translation
          // key.
          click: (_item: unknown, win: Win) => openFileOrFolder(win, path),
        })),
        hasRecent && LINE,
        item('menu.file.clearRecentlyUsed', () => app.menu.clearRecentlyUsedDocuments(), { enabled: hasRecent }),
      ]),
      LINE,
      'file.save',
      'file.save-as',
      toggle('autoSave', 'menu.file.autoSave'),
      LINE,
      'file.move-file',
      'file.rename-file',
      LINE,
      'file.import-file',
      submenu(
        'menu.file.export',
        EXPORT_FORMATS.map(({ type, labelKey }) =>
          type === 'pdf'
            ? command('file.export-file.pdf', labelKey)
            : item(labelKey, tell(['ov::show-export-dialog', type])),
        ),
      ),
      'file.print',
      !isMac && LINE,
      !isMac && 'file.preferences',
      LINE,
      'file.close-tab',
      'file.close-window',
      !isMac && LINE,
      !isMac && 'file.quit',
    ]),
    submenu('menu.edit.edit', [
      'edit.undo',
      'edit.redo',
      LINE,
      'edit.cut',
      'edit.copy',
      'edit.paste',
      LINE,
      'edit.copy-as-rich',
      'edit.copy-as-html',
      'edit.paste-as-plaintext',
      LINE,
      'edit.select-all',
      LINE,
      'edit.duplicate',
      'edit.create-paragraph',
      'edit.delete-paragraph',
      LINE,
      'edit.find',
      'edit.find-next',
      'edit.find-previous',
      'edit.replace',
      LINE,
      'edit.find-in-folder',
      LINE,
      isMac && 'edit.screenshot',
      isMac && LINE,
      submenu('menu.edit.lineEnding', [
        lineEnding('crlf', 'menu.edit.lineEndingCrlf'),
        lineEnding('lf', 'menu.edit.lineEndingLf'),
      ]),
    ]),
    submenu('menu.paragraph.title', commandsOf('paragraph')),
    submenu('menu.format.format', [
      'format.strong',
      'format.emphasis',
      'format.underline',
      LINE,
      'format.superscript',
      'format.subscript',
      'format.highlight',
      LINE,
      'format.inline-code',
      'format.inline-math',
      LINE,
      'format.strike',
      'format.hyperlink',
      'format.image',
      LINE,
      submenu(
        'menu.format.review.title',
        [
          'review.toggle-suggest',
          LINE,
          'format.add-comment',
          LINE,
          'review.accept-change',
          'review.reject-change',
          LINE,
          'review.accept-all',
          'review.reject-all',
          'review.delete-comments',
          LINE,
          'review.finalize',
        ],
        { id: 'review' },
      ),
      LINE,
      'format.clear-format',
    ]),
    submenu('menu.window.title', [
      'window.minimize',
      'window.toggle-always-on-top',
      LINE,
      'window.zoomIn',
      'window.zoomOut',
      LINE,
      'window.toggle-full-screen',
      isMac && item('menu.window.bringAllToFront', () => sendToFirstResponder('arrangeInFront:')),
    ]),
    submenu('menu.theme.theme', [
      toggle('followSystemTheme', 'preferences.theme.followSystemTheme'),
      followSystemTheme && { label: labelOf('menu.theme.followThemDisabled'), enabled: false },
      LINE,
      submenu('menu.theme.lightThemes', themes(false)),
      submenu('menu.theme.darkThemes', themes(true)),
    ]),
    submenu('menu.view.view', [
      'view.command-palette',
      LINE,
      'view.source-code-mode',
      'view.typewriter-mode',
      'view.focus-mode',
      submenu(
        'menu.view.pageWidth.title',
        PAGE_WIDTHS.map(({ id, value, labelKey }) =>
          choice('editorLineWidth', value, labelKey, { id, type: 'checkbox' }),
        ),
        { id: 'editorLineWidth' },
      ),
      LINE,
      toggle('showToolbar', 'menu.view.showToolbar'),
      'view.toggle-sidebar',
      'view.toggle-tabbar',
      'view.toggle-toc',
      'view.reload-images',
      ...(flags.debug ? ([LINE, 'view.toggle-dev-tools', 'view.dev-reload'] as const) : []),
    ]),
    helpMenu(make),
  ])
}

/** macOS alone shows a menu while the preferences are in front. */
export function configSettingMenu(sources: MenuSources): MenuTemplate {
  // Only the select-all entry needs more than submenu: its template keeps label and keys, while
  // the click written after the spread replaces the command's own.
  const make = createItems(sources)
  const { submenu } = make
  return [
    applicationMenu(make),
    submenu('menu.edit.edit', [
      'edit.cut',
      'edit.copy',
      'edit.paste',
      LINE,
      // Its command asks the page of a document.
      { ...make.command('edit.select-all'), click: (_item, win) => void win.editCommand('selectAll') },
    ]),
    helpMenu(make),
  ]
}
