/** For what a window needs only once its document is there: loading it before would hold the document up. */
export const afterPaint = (): Promise<void> =>
  new Promise((resolve) => {
    const wait = setTimeout(resolve, 500)
    // A window that nobody sees paints nothing.
    requestAnimationFrame(() =>
      setTimeout(() => {
        clearTimeout(wait)
        resolve()
      }),
    )
  })
