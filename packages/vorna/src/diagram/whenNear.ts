const waiting = new WeakMap<Element, () => void>()

let observer: IntersectionObserver | null = null

function startObserver(): IntersectionObserver {
  // Half a window before it can be seen. The elements of a document scroll inside the page.
  return new IntersectionObserver(
    (entries, observer) => {
      for (const { target, isIntersecting } of entries) {
        if (!isIntersecting) continue
        observer.unobserve(target)
        waiting.get(target)?.()
      }
    },
    { rootMargin: '50%', scrollMargin: '50%' },
  )
}

/** Runs once, when the element first comes near the window. Never runs for one that leaves the page before. */
export function whenNear(element: Element, run: () => void) {
  waiting.set(element, run)
  observer ??= startObserver()
  observer.observe(element)
}
