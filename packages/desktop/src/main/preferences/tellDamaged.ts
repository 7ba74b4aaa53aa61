/*
 * Sends a window one warning for each settings file object whose damaged path is set, with that
 * path escaped for HTML.
 */
import { escape as escapeHtml } from 'es-toolkit'
import type { Win } from 'runtime'
import { t } from '../i18n'
import { push } from '../ipc'
import type { SettingsFile } from './settingsFile'

/**
 * Held weakly, so remembering a file does not keep it in memory.
 */
const told = new WeakSet<SettingsFile>()

/** Once, in the first window that can show it. */
export function tellDamaged(win: Win, file: SettingsFile): void {
  if (!file.damaged || told.has(file)) return
  told.add(file)
  push(win, 'ov::show-notification', {
    title: t('error.settingsDamaged'),
    type: 'warning',
    message: t('error.settingsDamagedDetail', { path: escapeHtml(file.damaged) }),
    time: 20_000,
  })
}
