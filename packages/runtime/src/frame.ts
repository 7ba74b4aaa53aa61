/** Place, size and state of a window's frame. The browser tells none of it by itself: it must be asked. */
import type { Session } from './browser'
import { ignoreGone } from './pipe'
import type { Bounds, WindowState } from './types'

interface FrameListener {
  stateChanged(state: WindowState): void
  resized(): void
}

interface Limits {
  minWidth?: number
  minHeight?: number
}

/** Window managers move a window about while it changes, and a user who drags an edge is not done at once. */
const SETTLES_AFTER = 400

export class Frame {
  bounds: Bounds = { x: 0, y: 0, width: 0, height: 0 }
  state: WindowState = 'normal'
  limits: Limits = {}
  #windowId = 0
  #settleTimer: NodeJS.Timeout | undefined

  constructor(
    private readonly session: Session,
    private readonly listener: FrameListener,
  ) {}

  /** Call when something may have changed. */
  async refresh(): Promise<void> {
    const { browser, targetId } = this.session
    const { windowId, bounds } = await browser.send('Browser.getWindowForTarget', { targetId })
    const { left = 0, top = 0, width = 0, height = 0, windowState = 'normal' } = bounds
    const [oldState, old] = [this.state, this.bounds]
    this.#windowId = windowId
    this.state = windowState
    this.bounds = { x: left, y: top, width, height }
    const isResized = old.width !== width || old.height !== height
    if (isResized || oldState !== windowState) this.#settle()
    if (oldState !== windowState) this.listener.stateChanged(windowState)
    if (isResized) this.listener.resized()
  }

  async setBounds({ x: left, y: top, width, height }: Partial<Bounds>): Promise<void> {
    const { minWidth = 0, minHeight = 0 } = this.limits
    await this.#set({
      left,
      top,
      width: width && Math.max(width, minWidth),
      height: height && Math.max(height, minHeight),
    })
  }

  async setState(windowState: WindowState): Promise<void> {
    // Out of these two the browser goes only by way of the state that the window had before.
    const isAway = this.state === 'minimized' || this.state === 'fullscreen'
    if (isAway && windowState !== 'normal' && windowState !== this.state) await this.#set({ windowState: 'normal' })
    await this.#set({ windowState })
  }

  end(): void {
    clearTimeout(this.#settleTimer)
  }

  async #set(bounds: { left?: number; top?: number; width?: number; height?: number; windowState?: WindowState }) {
    if (!this.#windowId) await this.refresh()
    await this.session.browser.send('Browser.setWindowBounds', { windowId: this.#windowId, bounds })
    await this.refresh()
  }

  /** No protocol can hold a user to a minimum size, so a window that was made too small grows again. */
  #settle(): void {
    clearTimeout(this.#settleTimer)
    this.#settleTimer = setTimeout(() => this.#growToLimits().catch(ignoreGone), SETTLES_AFTER)
  }

  async #growToLimits(): Promise<void> {
    await this.refresh()
    const { minWidth = 0, minHeight = 0 } = this.limits
    const { width, height } = this.bounds
    if (this.state === 'normal' && (width < minWidth || height < minHeight)) await this.setBounds({ width, height })
  }
}
