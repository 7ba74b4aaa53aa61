import type { IFileState } from '../documents/openDocument'
import { t } from '../i18n'

/** What a screen reader calls a tab: others see by a dot that it is unsaved. */
export const spokenName = ({ filename, isSaved }: Pick<IFileState, 'filename' | 'isSaved'>): string =>
  isSaved ? filename : `${filename}, ${t('sideBar.footer.unsaved')}`
