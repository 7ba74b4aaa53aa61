/** Messages of the main process that become toasts. */
import type { NotificationOptions } from '../../../common/records'
import { t } from '../i18n'
import { ipc } from '../services/bridge'
import { notification } from '../services/notification'

/**
 * Nothing here removes the listeners, so call this once per window: a second call would register
 * every handler again.
 */
export function followUpdates(): void {
  const topic = 'update'
  ipc.on('ov::UPDATE_ERROR', (_event, message) =>
    notification.notify({ topic, title: t('update.title'), type: 'error', time: 10_000, message }),
  )
  ipc.on('ov::UPDATE_NOT_AVAILABLE', (_event, message) =>
    notification.notify({ topic, title: t('update.none'), type: 'primary', message }),
  )
  ipc.on('ov::UPDATE_DOWNLOADED', (_event, message) =>
    notification.notify({ topic, title: t('update.downloaded'), type: 'info', message }),
  )
  // Both outcomes go to a single `then`, so the main process gets an answer either way: true when
  // the toast's promise resolves, false when it rejects.
  ipc.on('ov::UPDATE_AVAILABLE', (_event, message) => {
    notification.notify({ topic, title: t('update.available'), type: 'primary', message, showConfirm: true }).then(
      () => ipc.send('ov::NEED_UPDATE', { needUpdate: true }),
      () => ipc.send('ov::NEED_UPDATE', { needUpdate: false }),
    )
  })
}

export function followNotifications(): void {
  const defaults: NotificationOptions = {
    title: t('notifications.defaultTitle'),
    type: 'primary',
    time: 10_000,
    message: t('notifications.defaultMessage'),
  }
  // The later spread wins: options of `{ message: 'Done' }` keep the default title, type and ten
  // seconds. A key present but undefined still overwrites its default.
  ipc.on('ov::show-notification', (_event, options) => notification.notify({ ...defaults, ...options }))
}
