/** Where links, previews and review marks stand in the text. */
const PLACES = ['data-start', 'data-end', 'data-critic-start']

/** What is typed before links, previews and review marks moves them. */
export function movePlaces(text: HTMLElement, from: number, by: number) {
  for (const name of PLACES) {
    for (const element of text.querySelectorAll(`[${name}]`)) {
      const place = Number(element.getAttribute(name))
      if (place >= from) element.setAttribute(name, String(place + by))
    }
  }
}
