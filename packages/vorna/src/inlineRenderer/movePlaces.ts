/** Where links, previews and review marks stand in the text. */
const PLACES = ['start', 'end', 'criticStart'] as const

/** What is typed before links, previews and review marks moves them. */
export function movePlaces(text: HTMLElement, from: number, by: number) {
  for (const { dataset } of text.querySelectorAll<HTMLElement>('[data-start], [data-critic-start]')) {
    for (const key of PLACES) {
      const place = Number(dataset[key])
      if (dataset[key] !== undefined && place >= from) dataset[key] = String(place + by)
    }
  }
}
