/** Stores without a state: they turn messages of the main process into bus events and toasts. */
import { defineStore } from 'pinia'
import type { EditAction, ReviewAction } from '../../../common/channels'
import type { NotificationOptions } from '../../../common/records'
import { bus } from '../bus'
import { perform } from '../commands/run'
import { focusedField } from '../components/focusedField'
import { t } from '../i18n'
import { ipc } from '../services/bridge'
import { notification } from '../services/notification'
import { useLayoutStore } from './layout'

/** For toasts whose answer nobody waits for: closing one rejects its promise. */
const show = (options: NotificationOptions): void => {
  notification.notify(options).catch(() => {})
}

/** What changes the text at its caret. */
const AT_CARET: ReadonlySet<EditAction | ReviewAction> = new Set([
  'duplicate',
  'createParagraph',
  'deleteParagraph',
  'accept-change',
  'reject-change',
])
/** Keys stay alive while somebody writes beside the document, where nobody sees its caret. */
const isMeantForField = (action?: EditAction | ReviewAction): boolean =>
  focusedField() !== null && (!action || AT_CARET.has(action))

export const useListenForMainStore = defineStore('listenForMain', {
  actions: {
    EDITOR_EDIT_ACTION(type: EditAction) {
      if (type === 'findInFolder') useLayoutStore().SHOW_COLUMN('search')
      bus.emit(type, type)
    },
    LISTEN_FOR_EDIT() {
      ipc.on('ov::text-command-chosen', () => {
        const field = focusedField()
        if (!field || field.closest('[aria-modal="true"]')) return
        bus.emit('search-blur')
        bus.emit('editor-focus')
      })
      ipc.on(
        'ov::editor-edit-action',
        (_event, type) => isMeantForField(type) || perform('ov::editor-edit-action', type),
      )
      bus.on('ov::editor-edit-action', (type) => this.EDITOR_EDIT_ACTION(type))
    },
    LISTEN_FOR_SHOW_DIALOG() {
      ipc.on('ov::about-dialog', () => bus.emit('aboutDialog'))
      ipc.on('ov::show-export-dialog', (_event, type) => perform('ov::show-export-dialog', type))
    },
    LISTEN_FOR_PARAGRAPH_INLINE_STYLE() {
      ipc.on(
        'ov::editor-paragraph-action',
        (_event, request) => isMeantForField() || perform('ov::editor-paragraph-action', request),
      )
      ipc.on(
        'ov::editor-format-action',
        (_event, request) => isMeantForField() || perform('ov::editor-format-action', request),
      )
      ipc.on(
        'ov::editor-review-action',
        (_event, request) => isMeantForField(request.action) || perform('ov::editor-review-action', request),
      )
    },
  },
})

export const useAutoUpdatesStore = defineStore('autoUpdates', {
  actions: {
    LISTEN_FOR_UPDATE() {
      const text = (message?: string): string => message ?? ''
      ipc.on('ov::UPDATE_ERROR', (_event, message) =>
        show({ title: t('update.title'), type: 'error', time: 10_000, message: text(message) }),
      )
      ipc.on('ov::UPDATE_NOT_AVAILABLE', (_event, message) =>
        show({ title: t('update.none'), type: 'primary', message: text(message) }),
      )
      ipc.on('ov::UPDATE_DOWNLOADED', (_event, message) =>
        show({ title: t('update.downloaded'), type: 'info', message: text(message) }),
      )
      ipc.on('ov::UPDATE_AVAILABLE', (_event, message) => {
        notification
          .notify({ title: t('update.available'), type: 'primary', message: text(message), showConfirm: true })
          .then(
            () => ipc.send('ov::NEED_UPDATE', { needUpdate: true }),
            () => ipc.send('ov::NEED_UPDATE', { needUpdate: false }),
          )
      })
    },
  },
})

export const useNotificationStore = defineStore('notification', {
  actions: {
    listenForNotification() {
      const defaults: NotificationOptions = {
        title: t('notifications.defaultTitle'),
        type: 'primary',
        time: 10_000,
        message: t('notifications.defaultMessage'),
      }
      ipc.on('ov::show-notification', (_event, options) => show({ ...defaults, ...options }))
    },
  },
})
