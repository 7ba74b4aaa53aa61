/**
 * A list of many thousand rows, of which only those near the window have elements. The others take their room as
 * padding. All lengths are pixels of the list, which a zoomed window draws larger.
 */
import { computed, nextTick, onBeforeUnmount, onMounted, type Ref, shallowRef, watch } from 'vue'

/** So far outside the window rows are drawn already: what stands above the list may change its height. */
const MARGIN = 400
/** The place is read in steps, so that most scrolling concerns nobody. */
const STEP = 100

interface LongListOptions<Row> {
  /** The element that scrolls, and the one that holds the rows and nothing else. The list lies in the first. */
  scroller: Ref<HTMLElement | undefined>
  list: Ref<HTMLElement | undefined>
  rows: () => readonly Row[]
  rowHeight: number
  /** Rows have heights of their own; what has not been drawn yet counts with `rowHeight`. */
  isUneven?: () => boolean
  /** The row that somebody writes in: it stays where it is. */
  edited?: () => string | null | undefined
}

export function useLongList<Row extends { key: string }>(options: LongListOptions<Row>) {
  const { scroller, list, rows, rowHeight, isUneven = () => false, edited = () => null } = options
  const view = shallowRef({ top: 0, bottom: 0 })
  const heights = new Map<string, number>()
  const measured = shallowRef(0)

  /** Where each uneven row begins, and where the last one ends. */
  const tops = computed(() => {
    if (!isUneven()) return null
    // Not reactive by itself: it is written while rows are drawn.
    measured.value
    const all = rows()
    const result = new Float64Array(all.length + 1)
    all.forEach(({ key }, index) => {
      result[index + 1] = result[index]! + (heights.get(key) ?? rowHeight)
    })
    return result
  })
  const topOf = (index: number): number => tops.value?.[index] ?? index * rowHeight
  /** The last row that begins at or above this height. */
  function rowAt(height: number): number {
    let from = 0
    let to = rows().length
    while (from < to) {
      const middle = (from + to + 1) >>> 1
      if (topOf(middle) <= height) from = middle
      else to = middle - 1
    }
    return from
  }
  const first = computed(() => rowAt(view.value.top))
  const end = computed(() => Math.min(rowAt(view.value.bottom) + 1, rows().length))
  const shown = computed(() => rows().slice(first.value, end.value))
  const room = computed(() => ({
    paddingTop: `${topOf(first.value)}px`,
    paddingBottom: `${topOf(rows().length) - topOf(end.value)}px`,
  }))

  /** By which the list keeps its place when rows come or go above. At its upper end it shows what is new. */
  let anchor: { key: string; below: number } | null = null
  function drawAround(scrollTop: number): void {
    if (!scroller.value || !list.value) return
    const top = Math.floor((scrollTop - list.value.offsetTop) / STEP) * STEP
    const bottom = top + Math.ceil(scroller.value.clientHeight / STEP + 1) * STEP
    if (top - MARGIN !== view.value.top || bottom + MARGIN !== view.value.bottom)
      view.value = { top: top - MARGIN, bottom: bottom + MARGIN }
  }
  function look(): void {
    if (!scroller.value || !list.value) return
    const { scrollTop } = scroller.value
    drawAround(scrollTop)
    const top = scrollTop - list.value.offsetTop
    const editedKey = edited()
    const all = rows()
    const index = editedKey ? all.findIndex(({ key }) => key === editedKey) : top > 0 ? rowAt(top) : -1
    const row = all[index]
    anchor = row ? { key: row.key, below: top - topOf(index) } : null
  }
  let wanted: number | null = null
  function keepPlace(): void {
    const index = anchor ? rows().findIndex(({ key }) => key === anchor?.key) : -1
    if (!anchor || !list.value || index < 0) return
    wanted = list.value.offsetTop + topOf(index) + anchor.below
    drawAround(wanted)
  }
  function follow(): void {
    if (scroller.value && wanted !== null) scroller.value.scrollTop = wanted
    wanted = null
    look()
  }

  function measure(): void {
    if (!list.value || !isUneven()) return
    const elements = list.value.children
    let isNew = false
    shown.value.forEach(({ key }, index) => {
      const element = elements[index]
      const height = element instanceof HTMLElement ? element.offsetHeight : 0
      if (height === 0 || heights.get(key) === height) return
      heights.set(key, height)
      isNew = true
    })
    if (isNew) measured.value++
  }

  async function reveal(index: number): Promise<void> {
    await nextTick()
    const container = scroller.value
    if (!container || !list.value || index < 0) return
    const top = list.value.offsetTop + topOf(index)
    const bottom = list.value.offsetTop + topOf(index + 1)
    if (top < container.scrollTop) container.scrollTop = top
    else if (bottom > container.scrollTop + container.clientHeight)
      container.scrollTop = bottom - container.clientHeight
    look()
  }

  const sizes = new ResizeObserver(() => {
    look()
    if (isUneven()) heights.clear()
    measure()
  })
  onMounted(() => {
    if (!scroller.value) return
    scroller.value.addEventListener('scroll', look, { passive: true })
    sizes.observe(scroller.value)
  })
  onBeforeUnmount(() => sizes.disconnect())
  watch([shown, list], measure, { flush: 'post' })
  watch(rows, keepPlace)
  watch([rows, list, edited], follow, { flush: 'post' })

  return { shown, room, reveal }
}
