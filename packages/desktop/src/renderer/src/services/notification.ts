/**
 * Toasts: cards over the page that stack up, close by themselves, and tell their caller whether the
 * user confirmed them.
 */
import { EXPORT_PROFILE } from 'vorna/config'
import { sanitize } from 'vorna/utils'
import type { NotificationOptions } from '../../../common/records'
import { shownName } from '../../../common/shownName'
import { t } from '../i18n'
import { getUniqueId } from '../util/uniqueId'
import './notification.css'

const KINDS = {
  primary: { icon: 'icon-message', className: 'ov-primary' },
  error: { icon: 'icon-error', className: 'ov-error' },
  warning: { icon: 'icon-warn', className: 'ov-warn' },
  info: { icon: 'icon-info', className: 'ov-info' },
} as const

const DEFAULT_TIME = 10_000
const GAP = 10

const SYMBOLS = {
  'icon-message': '<path d="M4 5h16v11H9l-5 4z"/>',
  'icon-error': '<circle cx="12" cy="12" r="9"/><path d="m9 9 6 6m0-6-6 6"/>',
  'icon-warn': '<path d="M12 4 2.5 20h19zM12 10v4m0 3v.01"/>',
  'icon-info': '<circle cx="12" cy="12" r="9"/><path d="M12 11v5m0-8v.01"/>',
  'icon-close': '<path d="m6 6 12 12m0-12L6 18"/>',
  'icon-confirm': '<path d="m5 12 5 5L20 7"/>',
}

const icon = (name: keyof typeof SYMBOLS): string =>
  `<svg class="icon" aria-hidden="true"><use href="#${name}"></use></svg>`

/** The symbols that the icons refer to, put into the page once. */
function provideSymbols(): void {
  if (document.getElementById('ov-notification-icons')) return
  const sprite = document.createElement('div')
  sprite.id = 'ov-notification-icons'
  sprite.hidden = true
  const symbols = Object.entries(SYMBOLS).map(([id, body]) => `<symbol id="${id}" viewBox="0 0 24 24">${body}</symbol>`)
  sprite.innerHTML = `<svg>${symbols.join('')}</svg>`
  document.body.append(sprite)
}

const TEMPLATE = `
  <div class="notice-bg"></div>
  <div class="fluent-container"><div class="fluent"></div></div>
  <div class="content">
    <div class="title">
      <span class="icon-wrapper"></span>
      <span class="text"></span>
      <button type="button" class="close">${icon('icon-close')}</button>
    </div>
    <div class="body">
      <div class="left-text"></div>
      <button type="button" class="confirm">${icon('icon-confirm')}</button>
    </div>
  </div>`

function find<E extends HTMLElement>(card: HTMLElement, selector: string): E {
  const element = card.querySelector<E>(selector)
  if (!element) throw new Error(`A toast lacks "${selector}".`)
  return element
}

/** The newest card comes first in the page, lies at the base and above the others. None covers the answers of a tab. */
export function restack(): void {
  const answers = document.querySelector<HTMLElement>('.editor-notifications')
  // In focus mode the number of words stands below them.
  let offset = answers ? (innerHeight - answers.getBoundingClientRect().top) / answers.currentCSSZoom : 0
  for (const [index, card] of document.querySelectorAll<HTMLElement>('.ov-notification').entries()) {
    card.style.transform = `translateY(${-offset}px)`
    card.style.setProperty('--layer', String(10_000 - index))
    offset += card.getBoundingClientRect().height / card.currentCSSZoom + GAP
  }
}

class Notification {
  /** Toasts on screen by id. */
  readonly noticeCache: Record<string, { remove(): void; text: string; topic?: string }> = {}

  /**
   * Resolves when the user confirms and rejects when the user closes the card; a toast that closes by
   * itself settles neither way. A time that is no number above 0 keeps the card open.
   */
  notify({
    time = DEFAULT_TIME,
    title = '',
    message = '',
    type = 'primary',
    showConfirm = false,
    topic,
  }: NotificationOptions): Promise<void> {
    provideSymbols()
    // Whoever tries something again is told again, not twice.
    const text = showConfirm ? '' : JSON.stringify([type, title, message])
    for (const notice of Object.values(this.noticeCache))
      if ((text && notice.text === text) || (topic && notice.topic === topic)) notice.remove()
    const id = getUniqueId()
    const kind = KINDS[type] ?? KINDS.primary
    const card = document.createElement('div')
    card.innerHTML = TEMPLATE
    card.setAttribute('role', type === 'error' ? 'alert' : 'status')
    find(card, '.close').setAttribute('aria-label', t('dialog.close'))
    find(card, '.confirm').setAttribute('aria-label', t('common.ok'))
    find(card, '.icon-wrapper').innerHTML = icon(kind.icon)
    find(card, '.title .text').innerHTML = sanitize(shownName(title), EXPORT_PROFILE)
    find(card, '.left-text').innerHTML = sanitize(shownName(message), EXPORT_PROFILE)
    const background = find(card, '.notice-bg')
    const glow = find(card, '.fluent')
    card.classList.add('ov-notification', kind.className)
    background.classList.add(kind.className)
    find(card, '.content').classList.add(kind.className)
    if (showConfirm) card.classList.add('ov-confirm')
    if (document.documentElement.classList.contains('has-dialog')) card.classList.add('ov-of-dialog')

    const handlers = new AbortController()
    let timer: ReturnType<typeof setTimeout> | undefined
    const startTimer = () => {
      clearTimeout(timer)
      if (typeof time === 'number' && time > 0) timer = setTimeout(remove, time)
    }
    const resizeGlow = (factor: number) => {
      glow.style.width = glow.style.height = `${card.offsetHeight * factor}px`
    }
    const remove = () => {
      clearTimeout(timer)
      glow.style.filter = 'blur(10px)'
      glow.style.opacity = '0'
      resizeGlow(5)
      card.style.opacity = '0'
      card.style.right = '-400px'
      setTimeout(() => {
        handlers.abort()
        card.remove()
        restack()
        delete this.noticeCache[id]
      }, 100)
    }
    this.noticeCache[id] = { remove, text, topic }

    const result = new Promise<void>((resolve, reject) => {
      const { signal } = handlers
      const settleBy = (element: HTMLElement, settle: () => void) => {
        element.addEventListener(
          'click',
          (event) => {
            event.preventDefault()
            event.stopPropagation()
            remove()
            settle()
          },
          { signal },
        )
      }
      // The writer goes on in the document.
      card.addEventListener('mousedown', (event) => event.preventDefault(), { signal })
      settleBy(find(card, '.close'), reject)
      settleBy(showConfirm ? find(card, '.confirm') : card, resolve)
      card.addEventListener(
        'mousemove',
        (event) => {
          const { left, top } = card.getBoundingClientRect()
          glow.style.left = `${(event.clientX - left) / card.currentCSSZoom}px`
          glow.style.top = `${(event.clientY - top) / card.currentCSSZoom}px`
          glow.style.opacity = '1'
          resizeGlow(2)
          clearTimeout(timer)
        },
        { signal },
      )
      card.addEventListener(
        'mouseleave',
        () => {
          glow.style.opacity = '0'
          resizeGlow(4)
          startTimer()
        },
        { signal },
      )
    })
    // Most callers do not wait for an answer, and to them a closed card is no error.
    result.catch(() => {})

    // What a screen reader finds in a new region it says at once, and again as a change of the region.
    const content = find(card, '.content')
    content.inert = true
    setTimeout(() => {
      content.inert = false
      background.style.width = background.style.height = `${card.offsetWidth * 3.5}px`
      restack()
    }, 50)
    startTimer()
    document.body.prepend(card)
    return result
  }

  /** What it told of has ended. */
  withdraw(topic: string): void {
    for (const notice of Object.values(this.noticeCache)) if (notice.topic === topic) notice.remove()
  }

  clear(): void {
    for (const { remove } of Object.values(this.noticeCache)) remove()
  }
}

export const notification = new Notification()
