import { getTextContent, PREVIEW_CLASSES } from '../selection/dom'

const PLACE_KEYS = ['start', 'end', 'criticStart'] as const
type PlaceKey = (typeof PLACE_KEYS)[number]

/** Where a run of a long text begins, and where it began when the places in it were written. */
interface IRunPlace {
  start: number
  written: number
}

const runPlaces = new WeakMap<Element, IRunPlace>()

const movedBy = ({ start, written }: IRunPlace) => start - written

/** The places in it have just been written; without `isWritten` they move along. */
export function placeRun(run: Element, start: number, isWritten: boolean) {
  runPlaces.set(run, { start, written: isWritten ? start : (runPlaces.get(run)?.written ?? start) })
}

export function copyPlace(run: Element, before: Element) {
  const place = runPlaces.get(before)
  if (place) runPlaces.set(run, { ...place })
}

/** Links, previews and review marks carry their place in the text. */
export function placeOf(element: HTMLElement, key: PlaceKey): number {
  const run = runPlaces.get(element.closest('.vn-run') ?? element)
  return Number.parseInt(element.dataset[key] ?? '', 10) + (run ? movedBy(run) : 0)
}

/** What is typed before them moves them. The runs of a long text move as a whole: they hold thousands. */
export function movePlaces(text: HTMLElement, from: number, by: number) {
  if (!text.firstElementChild?.classList.contains('vn-run')) return movePlacesIn(text, from, by)
  for (const run of text.children) {
    const place = runPlaces.get(run)
    if (!place) continue
    if (place.start >= from) place.start += by
    // What has been deleted stood in it. To look through all of those before the caret took longer than the key.
    else if (place.start + getTextContent(run, PREVIEW_CLASSES).length - Math.min(by, 0) >= from)
      movePlacesIn(run, from - movedBy(place), by)
  }
}

function movePlacesIn(element: Element, from: number, by: number) {
  for (const { dataset } of element.querySelectorAll<HTMLElement>('[data-start], [data-critic-start]')) {
    for (const key of PLACE_KEYS) {
      const place = Number(dataset[key])
      if (dataset[key] !== undefined && place >= from) dataset[key] = String(place + by)
    }
  }
}
