/** The choices of the last export, which the next one starts from. All windows share them. */
import settingsTable from '../../data/export-settings.json'

const EXPORT_SETTINGS_STORAGE_KEY = settingsTable.storageKey

/** Nothing that stands there may keep the dialog from opening. */
export function loadExportSettings(): Record<string, unknown> {
  try {
    const stored: unknown = JSON.parse(localStorage.getItem(EXPORT_SETTINGS_STORAGE_KEY) ?? '')
    return typeof stored === 'object' && stored !== null ? { ...stored } : {}
  } catch {
    return {}
  }
}

export function saveExportSettings(settings: object): void {
  try {
    localStorage.setItem(EXPORT_SETTINGS_STORAGE_KEY, JSON.stringify(settings))
  } catch {
    // They hold for this window, then.
  }
}
