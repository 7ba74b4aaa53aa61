/** The choices of the last export, which the next one starts from. All windows share them. */

const STORAGE_KEY = 'export-settings'

/** Nothing that stands there may keep the dialog from opening. */
export function loadExportSettings(): Record<string, unknown> {
  try {
    const stored: unknown = JSON.parse(localStorage.getItem(STORAGE_KEY) ?? '')
    return typeof stored === 'object' && stored !== null ? { ...stored } : {}
  } catch {
    return {}
  }
}

export function saveExportSettings(settings: object): void {
  try {
    localStorage.setItem(STORAGE_KEY, JSON.stringify(settings))
  } catch {
    // They hold for this window, then.
  }
}
