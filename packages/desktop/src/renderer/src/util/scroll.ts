const easeInOut = (time: number, start: number, change: number, duration: number): number => {
  const half = time / (duration / 2)
  if (half < 1) return (change / 2) * half * half + start
  const rest = half - 1
  return (-change / 2) * (rest * (rest - 2) - 1) + start
}

/** The next frame of each element that is on its way. */
const moving = new WeakMap<Element, number>()

/** Ends exactly at the target; a way of a few pixels is not worth an animation. The last call for an element holds. */
export function animatedScrollTo(element: Element, target: number, duration: number): void {
  cancelAnimationFrame(moving.get(element) ?? 0)
  const start = element.scrollTop
  const change = target - start
  if (Math.abs(change) <= 6 || duration === 0) {
    element.scrollTop = target
    return
  }
  const begin = performance.now()
  const step = () => {
    const elapsed = performance.now() - begin
    if (elapsed > duration) {
      element.scrollTop = target
      return
    }
    element.scrollTop = Math.floor(easeInOut(elapsed, start, change, duration))
    moving.set(element, requestAnimationFrame(step))
  }
  moving.set(element, requestAnimationFrame(step))
}
