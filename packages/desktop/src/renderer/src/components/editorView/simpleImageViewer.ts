/** One picture to look at closely: the wheel zooms and the mouse drags; plus, minus and the arrows do the same. */

const ZOOM_IN = 1.1
const ZOOM_OUT = 0.9
const MIN_SCALE = 0.1
const MAX_SCALE = 10
/** Pixels for an arrow key, which moves the window over the picture. */
const STEP = 60
const ARROWS: Record<string, readonly [x: number, y: number]> = {
  ArrowLeft: [STEP, 0],
  ArrowRight: [-STEP, 0],
  ArrowUp: [0, STEP],
  ArrowDown: [0, -STEP],
}

/**
 * Holds the picture's place as a shift in pixels and a scale; wheel, mouse and keys change these
 * numbers, and one CSS transform is written from them.
 */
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
    this.img.alt = ''
    this.img.style.cssText =
      'max-width:90%;max-height:90%;object-fit:contain;transform-origin:center center;user-select:none;display:block;'
    this.container.replaceChildren(this.img)
    this._bindEvents()
  }

  _updateTransform(): void {
    // The shift stands before the scale, so it is not multiplied: at scale 2 an arrow still moves
    // the picture by 60 pixels.
    this.img.style.transform = `translate(${this.translateX}px, ${this.translateY}px) scale(${this.scale})`
  }

  private _zoom(factor: number): void {
    // Held between the limits: 9.5 times 1.1 would be 10.45 and becomes 10. In and out do not
    // quite cancel, as 1.1 times 0.9 is 0.99.
    this.scale = Math.min(MAX_SCALE, Math.max(MIN_SCALE, this.scale * factor))
    this._updateTransform()
  }

  /** True when the key was for the picture. */
  handleKey(key: string): boolean {
    const move = ARROWS[key]
    if (move) {
      this.translateX += move[0]
      this.translateY += move[1]
      this._updateTransform()
    } else if (key === '+' || key === '=') this._zoom(ZOOM_IN)
    else if (key === '-') this._zoom(ZOOM_OUT)
    else return false
    return true
  }

  _bindEvents(): void {
    const { container } = this
    const { signal } = this.#listeners
    const onWheel = (event: WheelEvent) => {
      event.preventDefault()
      this._zoom(event.deltaY < 0 ? ZOOM_IN : ZOOM_OUT)
    }
    const onMousedown = (event: MouseEvent) => {
      if (event.button !== 0) return
      event.preventDefault()
      this.isDragging = true
      // Pressed at 300 with a shift of 40, this keeps 260; a move to 310 then gives 50, so the
      // picture goes on from where it stood.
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
    // A passive listener could not prevent the default, and the wheel would scroll as well as
    // zoom.
    container.addEventListener('wheel', onWheel, { signal, passive: false })
    container.addEventListener('mousedown', onMousedown, { signal })
    // On the document, so that a drag goes on outside the container and a release there still ends
    // it.
    document.addEventListener('mousemove', onMousemove, { signal })
    document.addEventListener('mouseup', onMouseup, { signal })
  }

  destroy(): void {
    // Takes off all four listeners, also those on the document, which would outlive the container.
    // The signal stays aborted, so the instance cannot be bound again.
    this.#listeners.abort()
    this.container.replaceChildren()
  }
}
