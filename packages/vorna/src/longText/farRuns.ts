/**
 * Runs of a long text that are far from the window. The browser lays out, paints and walks through all of a paragraph at
 * each key, so they are no part of its lines: each is a block as high as its lines were. Its text stays in the page.
 */

/** Where a run began when it was last in the flow: how far from the start of its line. */
const columns = new WeakMap<Element, number>()

export const isFar = (run: HTMLElement) => run.hasAttribute('data-far')

/** Puts runs out of the flow. What is left stands where it stood. */
export function leaveFlow(text: HTMLElement, runs: readonly HTMLElement[], leaving: ReadonlySet<HTMLElement>) {
  const { currentCSSZoom: zoom } = text
  const { direction, lineHeight } = getComputedStyle(text)
  const line = Number.parseFloat(lineHeight) * zoom
  const { left, right } = text.getBoundingClientRect()
  const starts = runs.map((run) => {
    const rect = run.getClientRects()[0]
    if (!rect || isFar(run)) return rect?.top
    const column = (direction === 'rtl' ? right - rect.right : rect.left - left) / zoom
    // A little more, and the next word might not fit.
    columns.set(run, Math.floor(Math.max(column, 0) * 64) / 64)
    // The browser sets letters at whole dots of the screen.
    return rect.top - Math.floor(((line - rect.height) / 2) * devicePixelRatio) / devicePixelRatio
  })
  for (const [index, run] of runs.entries()) {
    const [top, next] = [starts[index], starts[index + 1]]
    if (!leaving.has(run) || top === undefined || next === undefined) continue
    run.dataset.far = ''
    run.style.height = `${Math.max(next - top, 0) / zoom}px`
  }
}

/** One whose text has changed out of sight, such as by a format around all of it, is about as high as its letters tell. */
export function retextFar(run: HTMLElement, text: string) {
  const { length } = run.textContent
  run.textContent = text
  if (isFar(run) && length > 0) run.style.height = `${(Number.parseFloat(run.style.height) * text.length) / length}px`
}

export function enterFlow(run: HTMLElement) {
  if (!isFar(run)) return
  delete run.dataset.far
  run.style.height = ''
}

/** The same words go on in another element. */
export function copyColumn(run: HTMLElement, before: HTMLElement) {
  const column = columns.get(before)
  if (column !== undefined) columns.set(run, column)
}

/**
 * So many runs on either side of those in the flow are known to the browser, and to screen readers. What is farther is
 * hidden from it: it reads all that it knows of a text at each key.
 */
const KNOWN = 10

/** At the ends a caret arrives that comes from beside the text. */
function hideFarthest(runs: readonly HTMLElement[]) {
  const shown = runs.flatMap((run, index) => (isFar(run) && index > 0 && index < runs.length - 1 ? [] : index))
  let next = 0
  for (const [index, run] of runs.entries()) {
    if (index > shown[next]!) next++
    const isKnown = shown[next]! - index <= KNOWN || index - (shown[next - 1] ?? 0) <= KNOWN
    const far = isKnown ? '' : 'hidden'
    if (isFar(run) && run.dataset.far !== far) run.dataset.far = far
  }
}

/** A run goes on in the middle of a line also where the one before it is out of the flow, or is so itself. */
export function alignRuns(runs: readonly HTMLElement[]) {
  hideFarthest(runs)
  let isBehindFar = false
  for (const run of runs) {
    const column = columns.get(run) ?? 0
    const far = isFar(run)
    const top = far && !isBehindFar && column > 0 ? '-1lh' : ''
    // The window may have become narrower since.
    const start = !far && isBehindFar && column > 0 ? `min(${column}px, 100%)` : ''
    if (run.style.marginTop !== top) run.style.marginTop = top
    if (run.style.marginInlineStart !== start) run.style.marginInlineStart = start
    isBehindFar = far
  }
}

/** Runs beside those that are looked at are drawn with them: what is drawn is shorter than its source and lets others in. */
export const BESIDE = 1

/** Of each long text what draws some of its runs at once. */
const drawers = new WeakMap<Element, (runs: ReadonlySet<Element>) => void>()

export function drawRunsWith(text: Element, draw: (runs: ReadonlySet<Element>) => void) {
  drawers.set(text, draw)
}

/** What is drawn can be shorter than it was, and lets others in. */
const MOST_ROUNDS = 5

/** What a jump has brought into the window is about to be drawn: who asks for the text there cannot wait. */
export function revealWindow(root: ParentNode) {
  for (let round = 0; round < MOST_ROUNDS; round++) {
    const texts = new Map<Element | null, Set<Element>>()
    for (const run of root.querySelectorAll('.vn-run[data-far]')) {
      const { top, bottom } = run.getBoundingClientRect()
      if (bottom < 0 || top > innerHeight) continue
      texts.set(run.parentElement, (texts.get(run.parentElement) ?? new Set()).add(run))
    }
    if (texts.size === 0) return
    for (const [text, runs] of texts) if (text) drawers.get(text)?.(runs)
  }
}

/** Whoever puts a caret into a text wants to see it, and the lines around it. */
export function revealRun(node: Node) {
  const run = (node instanceof Element ? node : node.parentElement)?.closest<HTMLElement>('.vn-run[data-far]')
  if (!run?.parentElement) return
  const runs = [...run.parentElement.querySelectorAll<HTMLElement>(':scope > .vn-run')]
  const at = runs.indexOf(run)
  for (const near of runs.slice(Math.max(at - BESIDE, 0), at + BESIDE + 1)) enterFlow(near)
  alignRuns(runs)
}
