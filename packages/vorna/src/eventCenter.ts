import type { IEngineEvents } from './events'

type DOMEvents = HTMLElementEventMap & DocumentEventMap & WindowEventMap
/** Declared as a method, so that a listener for one kind of event can be stored as a listener for any. */
type DOMListener<E extends Event = Event> = { listener(event: E): void }['listener']
type Capture = boolean | AddEventListenerOptions

interface IDOMRegistration {
  eventId: string
  target: EventTarget
  event: string
  listener: DOMListener
  capture?: Capture
}

export type EngineEventName = keyof IEngineEvents
export type EngineListener<K extends EngineEventName> = (...args: IEngineEvents[K]) => void
interface ISubscription<K extends EngineEventName> {
  listener: EngineListener<K>
  once: boolean
}
type Subscriptions<Names extends EngineEventName = EngineEventName> = { [K in Names]?: Array<ISubscription<K>> }

/** One sequence for all engines of the page, so that an id never names another engine's listener. */
let registrations = 0

/**
 * The engine's bus. Page listeners that are attached here go when the engine goes; engine events are
 * synchronous, in the order of subscription.
 */
export class EventCenter {
  events: IDOMRegistration[] = []
  listeners: Subscriptions = {}

  /** The id to detach with, or "" when the very same registration stands already. */
  attachDOMEvent<K extends keyof DOMEvents>(
    target: EventTarget,
    event: K,
    listener: DOMListener<DOMEvents[K]>,
    capture?: Capture,
  ): string {
    const isKnown = this.events.some(
      (known) =>
        known.target === target && known.event === event && known.listener === listener && known.capture === capture,
    )
    if (isKnown) return ''

    const registration: IDOMRegistration = { eventId: `event-${registrations++}`, target, event, listener, capture }
    target.addEventListener(event, registration.listener, capture)
    this.events.push(registration)
    return registration.eventId
  }

  /** False for an empty id; an unknown id does nothing. */
  detachDOMEvent(eventId: string): false | undefined {
    if (!eventId) return false
    const index = this.events.findIndex((known) => known.eventId === eventId)
    const known = this.events[index]
    if (!known) return
    known.target.removeEventListener(known.event, known.listener, known.capture)
    this.events.splice(index, 1)
  }

  detachAllDomEvents() {
    for (const { target, event, listener, capture } of this.events) {
      target.removeEventListener(event, listener, capture)
    }
    this.events = []
  }

  subscribe<K extends EngineEventName>(event: K, listener: EngineListener<K>, once = false) {
    const listeners: Subscriptions<K> = this.listeners
    listeners[event] = [...(listeners[event] ?? []), { listener, once }]
  }

  on<K extends EngineEventName>(event: K, listener: EngineListener<K>) {
    this.subscribe(event, listener)
  }

  once<K extends EngineEventName>(event: K, listener: EngineListener<K>) {
    this.subscribe(event, listener, true)
  }

  /** A listener that was subscribed twice needs two calls. */
  off<K extends EngineEventName>(event: K, listener: EngineListener<K>) {
    const listeners: Subscriptions<K> = this.listeners
    const list = listeners[event] ?? []
    const index = list.findIndex((subscription) => subscription.listener === listener)
    if (index >= 0) listeners[event] = list.toSpliced(index, 1)
  }

  /** Whoever subscribes or leaves while an event is under way does so from the next one on. */
  emit<K extends EngineEventName>(event: K, ...args: IEngineEvents[K]) {
    const listeners: Subscriptions<K> = this.listeners
    for (const { listener, once } of listeners[event] ?? []) {
      listener(...args)
      if (once) this.off(event, listener)
    }
  }

  unsubscribeAll() {
    this.listeners = {}
  }
}
