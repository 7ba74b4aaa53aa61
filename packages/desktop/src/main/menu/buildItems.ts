/** Turns entries of the table of menus into what the desktop shows. */
import type { MenuItem, MenuItemTemplate, MenuRole, MenuTemplate } from 'runtime'
import { inKeysOf } from '../../common/keyNames'
import { type Preferences, preferenceSchema } from '../../common/preferences'
import { docsUrl, PRODUCT } from '../../common/product'
import type { Action, Target } from '../commands'
import { getAction, perform, sendToPage } from '../commands/actions'
import { sendToFirstResponder } from '../commands/macApplications'
import { getLanguage, t } from '../i18n'
import { emitInternal } from '../internalChannels'
import { runtime } from '../runtime'

interface EntryAction {
  send?: string
  arguments?: unknown[]
  setPreference?: string
  to?: unknown
  openAddress?: string
  page?: string
  firstResponder?: string
  emit?: string
}

/** Conditions, lists and roles stand in the table in words, which the builder or its caller knows. */
export interface Entry {
  id?: string
  type?: string
  labelKey?: string
  command?: string
  /** The command whose keys are shown. */
  accelerator?: string
  enabled?: boolean
  enabledWhen?: string
  visibleOn?: string[]
  visibleWhen?: string
  presentOn?: string[]
  presentWhen?: string
  role?: string
  repeat?: string
  /** Some are only described: those items are built by hand. */
  action?: EntryAction | string
  items?: Entry[]
}

export interface MenuSources {
  getAccelerator(commandId: string): string | null
  preferences: Partial<Preferences>
  conditions: Readonly<Record<string, boolean>>
  /** What stands in place of a repeated entry. */
  lists: Readonly<Record<string, MenuTemplate>>
  /** Of entries whose action is only described, by its description. */
  acts?: Readonly<Record<string, () => void>>
  /** A click changes the item's mark by itself, which the page may not follow. */
  clicked?(win: Target): void
}

const PLATFORM = process.platform === 'darwin' ? 'darwin' : process.platform === 'linux' ? 'linux' : 'windows'

const ROLES: Readonly<Record<string, MenuRole>> = {
  "the system's Window menu": 'window',
  "the system's Help menu": 'help',
  "the system's Services menu": 'services',
  "the system's standard cut": 'cut',
  "the system's standard copy": 'copy',
  "the system's standard paste": 'paste',
  "the system's standard select all": 'selectAll',
}

/** Of a preference that its item switches on and off. */
const NEW_CHECK = 'the new check'

function holds(condition: string | undefined, { conditions }: MenuSources): boolean {
  if (condition === undefined) return true
  const answer = conditions[condition]
  if (answer === undefined) throw new Error(`Nobody knows whether "${condition}" holds.`)
  return answer
}

/** No system lends its list of recent documents to these menus, so ours is shown on each of them. */
function isPresent({ presentOn, presentWhen, role, labelKey }: Entry, sources: MenuSources): boolean {
  if (role && !ROLES[role]) return false
  const isHere = !presentOn || presentOn.includes(PLATFORM) || labelKey === 'menu.file.openRecent'
  return isHere && holds(presentWhen, sources)
}

export function buildItems(entries: readonly Entry[], sources: MenuSources): MenuTemplate {
  return entries.flatMap((entry): MenuTemplate => {
    if (entry.repeat) return sources.lists[entry.repeat] ?? []
    return isPresent(entry, sources) ? [buildItem(entry, sources)] : []
  })
}

/** On a Mac keys have signs, which are the same everywhere. */
function keysOf(accelerator: string | null | undefined): string | undefined {
  if (!accelerator) return undefined
  return PLATFORM === 'darwin' ? accelerator : inKeysOf(getLanguage(), accelerator)
}

/** There menus have no access keys either, which stand in brackets behind a Chinese, Japanese or Korean title. */
const labelOf = (key: string): string => (PLATFORM === 'darwin' ? t(key).replace(/\(&\w\)$/, '') : t(key))

function buildItem(entry: Entry, sources: MenuSources): MenuItemTemplate {
  const { id, type, labelKey, command, accelerator, items, role, visibleOn, visibleWhen } = entry
  const visible = (!visibleOn || visibleOn.includes(PLATFORM)) && holds(visibleWhen, sources)
  if (type === 'separator') return { type, visible }
  return {
    id,
    type: type === 'checkbox' || type === 'radio' ? type : undefined,
    label: labelKey && labelOf(labelKey),
    role: role ? ROLES[role] : undefined,
    accelerator: keysOf(accelerator && sources.getAccelerator(accelerator)),
    visible,
    enabled: isEnabled(entry, sources),
    checked: isChecked(entry, sources.preferences),
    submenu: items && buildItems(items, sources),
    click: command || entry.action ? (item, win) => clicked(entry, item, win, sources) : undefined,
  }
}

const actionOf = ({ action }: Entry): EntryAction => (typeof action === 'object' ? action : {})

function isEnabled(entry: Entry, sources: MenuSources): boolean {
  return entry.enabled !== false && holds(entry.enabledWhen, sources)
}

/** The marks of other items follow the page. */
function isChecked(entry: Entry, preferences: Partial<Preferences>): boolean {
  const { setPreference, to } = actionOf(entry)
  if (!setPreference) return false
  const values: Record<string, unknown> = preferences
  const schema: Record<string, { default?: unknown }> = preferenceSchema
  const value = values[setPreference] ?? schema[setPreference]?.default
  return to === NEW_CHECK ? Boolean(value) : value === to
}

const TEXT_COMMAND = /^(?:format|paragraph|review)\.|^edit\.(?:duplicate|(?:create|delete)-paragraph)$/

function clicked(entry: Entry, item: MenuItem, win: Target, sources: MenuSources): void {
  if (typeof entry.action === 'string') sources.acts?.[entry.action]?.()
  const { setPreference, to } = actionOf(entry)
  // What stands for one value is not switched off by choosing it again.
  if (setPreference && to !== NEW_CHECK) item.checked = true
  if (entry.command && TEXT_COMMAND.test(entry.command))
    sendToPage(win, { channel: 'ov::text-command-chosen', arguments: [] })
  const act = entry.command ? getAction(entry.command) : toAction(actionOf(entry), item.checked)
  void perform(act, win)
  sources.clicked?.(win)
}

function toAction(action: EntryAction, checked: boolean): Action {
  const { send, setPreference, to, openAddress, page, firstResponder, emit } = action
  const addresses: Record<string, string> = PRODUCT
  return (win) => {
    if (send) sendToPage(win, { channel: send, arguments: action.arguments ?? [] })
    if (setPreference) emitInternal('set-user-preference', { [setPreference]: to === NEW_CHECK ? checked : to })
    if (firstResponder) return sendToFirstResponder(firstResponder)
    if (emit === 'menu-clear-recently-used') emitInternal(emit)
    if (emit === 'app-create-settings-window') emitInternal(emit, String(action.arguments?.[0] ?? ''))
    const address = page ? docsUrl(page) : openAddress && addresses[openAddress]
    return address ? runtime.shell.openExternal(address) : undefined
  }
}
