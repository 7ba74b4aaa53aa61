/**
 * The page's event bus: stores and views of one window talk through it. An emit reaches every
 * listener, in the order in which they subscribed, before it returns.
 */
import mitt from 'mitt'
import type { BusEvents } from './events'

export type * from './events'

export const bus = mitt<BusEvents>()
