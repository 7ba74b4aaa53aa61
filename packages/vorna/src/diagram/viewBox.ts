const PATIENCE = 5000

/**
 * With a view box the style sheet can scale a wide drawing down. Answers whether the drawing has one now: not
 * before it knows its size.
 */
function addViewBox(target: Element): boolean {
  const drawing = target.querySelector('svg')
  if (!drawing) return false
  if (drawing.hasAttribute('viewBox')) return true
  const [width, height] = ['width', 'height'].map((name) => Number(drawing.getAttribute(name)))
  if (!width || !height || width < 0 || height < 0) return false
  drawing.setAttribute('viewBox', `0 0 ${width} ${height}`)
  return true
}

/** Waits for a drawing that is sized later. */
export function ensureViewBox(target: Element) {
  if (addViewBox(target)) return
  const observer = new MutationObserver(() => {
    if (addViewBox(target)) stop()
  })
  const timer = setTimeout(() => observer.disconnect(), PATIENCE)
  const stop = () => {
    observer.disconnect()
    clearTimeout(timer)
  }
  observer.observe(target, {
    childList: true,
    subtree: true,
    attributes: true,
    attributeFilter: ['width', 'height'],
  })
}
