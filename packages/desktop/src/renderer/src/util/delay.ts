interface Delay extends Promise<void> {
  /** Stops the wait, which rejects without a reason; nothing once it is over. */
  cancel(): void
}

export function delay(milliseconds: number): Delay {
  let cancel = () => {}
  const wait = new Promise<void>((resolve, reject) => {
    const timer = setTimeout(() => {
      cancel = () => {}
      resolve()
    }, milliseconds)
    cancel = () => {
      clearTimeout(timer)
      reject()
    }
  })
  return Object.assign(wait, { cancel: () => cancel() })
}
