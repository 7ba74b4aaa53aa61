/** One picture to look at closely: the wheel zooms, the mouse drags. */

const ZOOM_IN = 1.1
const ZOOM_OUT = 0.9
const MIN_SCALE = 0.1
const MAX_SCALE = 10

export class SimpleImageViewer {
  scale = 1
  translateX = 0
  translateY = 0
  isDragging = false
  startX = 0
  startY = 0
  img = document.createElement('img')
  readonly #listeners = new AbortController()

  constructor(
    private readonly container: HTMLElement,
    { url }: { url: string },
  ) {
    this._init(url)
  }

  _init(url: string): void {
    this.img.src = url
    this.img.draggable = false
    this.img.style.cssText =
      'max-width:90vw;max-height:90vh;object-fit:contain;transform-origin:center center;user-select:none;display:block;'
    this.container.replaceChildren(this.img)
    this._bindEvents()
  }

  _updateTransform(): void {
    this.img.style.transform = `translate(${this.translateX}px, ${this.translateY}px) scale(${this.scale})`
  }

  _bindEvents(): void {
    const { container } = this
    const { signal } = this.#listeners
    const onWheel = (event: WheelEvent) => {
      event.preventDefault()
      const scale = this.scale * (event.deltaY < 0 ? ZOOM_IN : ZOOM_OUT)
      this.scale = Math.min(MAX_SCALE, Math.max(MIN_SCALE, scale))
      this._updateTransform()
    }
    const onMousedown = (event: MouseEvent) => {
      if (event.button !== 0) return
      event.preventDefault()
      this.isDragging = true
      this.startX = event.clientX - this.translateX
      this.startY = event.clientY - this.translateY
      container.style.cursor = 'grabbing'
    }
    const onMousemove = ({ clientX, clientY }: MouseEvent) => {
      if (!this.isDragging) return
      this.translateX = clientX - this.startX
      this.translateY = clientY - this.startY
      this._updateTransform()
    }
    const onMouseup = () => {
      this.isDragging = false
      container.style.cursor = 'grab'
    }
    container.addEventListener('wheel', onWheel, { signal, passive: false })
    container.addEventListener('mousedown', onMousedown, { signal })
    document.addEventListener('mousemove', onMousemove, { signal })
    document.addEventListener('mouseup', onMouseup, { signal })
  }

  destroy(): void {
    this.#listeners.abort()
    this.container.replaceChildren()
  }
}
