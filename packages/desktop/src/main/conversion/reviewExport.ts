/** What becomes of suggestions and comments in a file of another format. */
import type { Win } from 'runtime'
import type { ExportFormat } from '../../common/exportFormats'
import type { ExportRequest } from '../../common/records'
import { t } from '../i18n'
import { runtime } from '../runtime'

/**
 * Asks which text of a document under review goes into an export and picks it out: unless the
 * answer is a cancel, it is also the key under which the review holds that text.
 */
type Review = NonNullable<ExportRequest['review']>
type ReviewExportChoice = 'tracked' | 'clean' | 'cancel'

export async function askReviewExportChoice(
  win: Win,
  { keepsTrackedChanges }: ExportFormat,
  review: Review,
): Promise<ReviewExportChoice> {
  // Cancel has to stay last, since cancelId is taken from the length of this list.
  const choices: ReviewExportChoice[] = keepsTrackedChanges ? ['tracked', 'clean', 'cancel'] : ['clean', 'cancel']
  const labels = { tracked: 'reviewExport.keepTracked', clean: 'reviewExport.acceptAll', cancel: 'dialog.cancel' }
  const { response } = await runtime.dialog.message(win, {
    type: 'question',
    message: t('reviewExport.message', { count: review.marks }),
    detail: t(keepsTrackedChanges ? 'reviewExport.wordDetail' : 'reviewExport.otherDetail'),
    buttons: choices.map((choice) => t(labels[choice])),
    defaultId: 0,
    cancelId: choices.length - 1,
  })
  // Buttons follow the order of the choices: without tracked changes, 0 means clean and 1 cancel.
  return choices[response] ?? 'cancel'
}

export const contentForChoice = (review: Review, choice: 'tracked' | 'clean'): string => review[choice]
