/** Views that load behind the first paint can be asked for before they hear anything. */
import { type BusEvents, bus } from '../bus'
import { desktop } from '../services/bridge'
import { afterPaint } from './afterPaint'
import { listenToBus } from './busListeners'

/**
 * Notes what is asked meanwhile, and holds the keys, which are meant for it. Call the answer once the views listen: they
 * are asked again, each only once.
 */
export function noteEarlyEvents(events: ReadonlyArray<keyof BusEvents>): () => void {
  const asked = new Map<keyof BusEvents, () => void>()
  const note = <Event extends keyof BusEvents>(event: Event) => [
    event,
    (payload: BusEvents[Event]) => {
      asked.set(event, () => bus.emit(event, payload))
      desktop.frame.holdKeys(true)
    },
  ]
  const stop = listenToBus(Object.fromEntries(events.map(note)))
  return async () => {
    stop()
    if (asked.size === 0) return
    for (const ask of asked.values()) ask()
    // What has opened has taken the focus by then.
    await afterPaint()
    desktop.frame.holdKeys(false)
  }
}
