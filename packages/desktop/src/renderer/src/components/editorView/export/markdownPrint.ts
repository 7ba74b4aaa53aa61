/** The page that is printed. It stands in the window, which shows it on paper only. */
const LOADING_LIMIT = 20_000

export class MarkdownPrint {
  container: HTMLElement | null = null

  /** Resolves when everything on it is there. */
  async renderMarkdown(html: string, dir: string): Promise<void> {
    this.clearup()
    const container = document.createElement('article')
    container.className = 'print-container'
    if (dir === 'rtl' || dir === 'auto') container.dir = dir
    container.innerHTML = html
    for (const element of container.querySelectorAll('title, meta')) element.remove()
    // Its styles are for paper, not for the window in which they stand.
    for (const style of container.querySelectorAll('style')) style.media = 'print'
    document.body.append(container)
    this.container = container
    await loaded(container.querySelectorAll('img'))
  }

  clearup(): void {
    this.container?.remove()
    this.container = null
  }
}

/** A picture that cannot be had does not hold up the others. */
async function loaded(images: Iterable<HTMLImageElement>): Promise<void> {
  const limit = new Promise((done) => setTimeout(done, LOADING_LIMIT))
  const pictures = Array.from(images, (image) => {
    image.loading = 'eager'
    return image.decode().catch(() => {})
  })
  await Promise.race([Promise.all(pictures), limit])
}
