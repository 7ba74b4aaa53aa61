/** Views that load behind the first paint can be asked for before they hear anything. */
import { type BusEvents, bus } from '../bus'
import { listenToBus } from './busListeners'

/** Notes what is asked meanwhile. Call the answer once the views listen: they are asked again, each only once. */
export function noteEarlyEvents(events: ReadonlyArray<keyof BusEvents>): () => void {
  const asked = new Map<keyof BusEvents, () => void>()
  const note = <Event extends keyof BusEvents>(event: Event) => [
    event,
    (payload: BusEvents[Event]) => asked.set(event, () => bus.emit(event, payload)),
  ]
  const stop = listenToBus(Object.fromEntries(events.map(note)))
  return () => {
    stop()
    for (const ask of asked.values()) ask()
    asked.clear()
  }
}
