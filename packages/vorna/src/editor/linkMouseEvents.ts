import type { Vorna } from '../vorna'

export function attachLinkMouseHandlers(_vorna: Vorna) {}
