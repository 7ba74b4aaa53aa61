const PLACE_KEYS = ['start', 'end', 'criticStart'] as const

/**
 * Links, previews, review marks and the runs of a long text carry their place in the text; what is typed before them
 * moves it.
 */
export function movePlaces(element: HTMLElement, from: number, by: number) {
  for (const { dataset } of element.querySelectorAll<HTMLElement>('[data-start], [data-critic-start]')) {
    for (const key of PLACE_KEYS) {
      const place = Number(dataset[key])
      if (dataset[key] !== undefined && place >= from) dataset[key] = String(place + by)
    }
  }
}
