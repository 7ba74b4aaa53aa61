import type { IBlockState } from '../types'

/**
 * A deep copy of plain data. Several times as fast as `structuredClone`, and it also takes what a host keeps
 * in a reactive store, whose proxies the platform refuses to clone. Halves of characters are replaced: they
 * cannot be saved, and text operations would count them as whole ones.
 */
export function copyValue<T>(value: T): T {
  if (typeof value === 'string') return value.toWellFormed() as T
  if (Array.isArray(value)) return value.map(copyValue) as T
  if (typeof value !== 'object' || value === null) return value
  return Object.fromEntries(Object.entries(value).map(([key, member]) => [key, copyValue(member)])) as T
}

export function copyStates(states: readonly IBlockState[]): IBlockState[] {
  return states.map(copyValue)
}
