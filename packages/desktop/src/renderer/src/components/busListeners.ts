import { getCurrentScope, onScopeDispose } from 'vue'
import { type BusEvents, bus } from '../bus'

type BusListeners = { [Event in keyof BusEvents]?: (payload: BusEvents[Event]) => void }

/** Subscribes in the order given. The answer unsubscribes all of them, and so does the end of the view that calls. */
export function listenToBus(listeners: BusListeners): () => void {
  const events = Object.keys(listeners) as Array<keyof BusEvents>
  const subscribe = <Event extends keyof BusEvents>(event: Event) => {
    const listener = listeners[event]
    if (listener) bus.on(event, listener)
  }
  const unsubscribe = <Event extends keyof BusEvents>(event: Event) => bus.off(event, listeners[event])
  for (const event of events) subscribe(event)
  const stop = () => {
    for (const event of events) unsubscribe(event)
  }
  if (getCurrentScope()) onScopeDispose(stop)
  return stop
}
