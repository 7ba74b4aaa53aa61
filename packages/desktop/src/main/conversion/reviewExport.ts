/** What becomes of suggestions and comments in a file of another format. */
import type { Win } from 'runtime'
import pandocFormats from '../../common/data/pandoc.json'
import type { ExportRequest, ExportType } from '../../common/records'
import { t } from '../i18n'
import { runtime } from '../runtime'

type Review = NonNullable<ExportRequest['review']>
type ReviewExportChoice = 'tracked' | 'clean' | 'cancel'

const keepsTrackedChanges = (type: ExportType): boolean => pandocFormats.keepsTrackedChanges.includes(type)

export async function askReviewExportChoice(win: Win, type: ExportType, review: Review): Promise<ReviewExportChoice> {
  const canTrack = keepsTrackedChanges(type)
  const choices: ReviewExportChoice[] = canTrack ? ['tracked', 'clean', 'cancel'] : ['clean', 'cancel']
  const labels = { tracked: 'reviewExport.keepTracked', clean: 'reviewExport.acceptAll', cancel: 'dialog.cancel' }
  const { response } = await runtime.dialog.message(win, {
    type: 'question',
    message: t('reviewExport.message', { count: review.marks }),
    detail: t(canTrack ? 'reviewExport.wordDetail' : 'reviewExport.otherDetail'),
    buttons: choices.map((choice) => t(labels[choice])),
    defaultId: 0,
    cancelId: choices.length - 1,
  })
  return choices[response] ?? 'cancel'
}

export const contentForChoice = (review: Review, choice: 'tracked' | 'clean'): string => review[choice]
