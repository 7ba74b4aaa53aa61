/** After a drag, the release of the pointer is no click. */
export function ignoreReleaseClick(): void {
  const stop = (click: MouseEvent): void => click.stopPropagation()
  window.addEventListener('click', stop, { capture: true, once: true })
  // Over another element than the pressed one, none follows.
  setTimeout(() => window.removeEventListener('click', stop, { capture: true }))
}
