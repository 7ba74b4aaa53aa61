/** Compares accelerators as users write them. */
import { PLATFORM } from './platform'

function _normalizeAccelerator(accelerator: string, platform: string): string {
  const command = platform === 'darwin' ? 'cmd' : 'ctrl'
  return accelerator
    .toLowerCase()
    .replace('commandorcontrol', command)
    .replace('cmdorctrl', command)
    .replace('control', 'ctrl')
    .replace('meta', 'cmd')
    .replace('command', 'cmd')
    .replace('option', 'alt')
}

/** Whether both name the same keys, in any order, case and spelling of the modifiers. */
export function isEqualAccelerator(a: string, b: string, platform = PLATFORM): boolean {
  const [first, second] = [_normalizeAccelerator(a, platform), _normalizeAccelerator(b, platform)]
  if (!first.includes('+') || !second.includes('+')) return first === second
  const [firstParts, secondParts] = [first.split('+'), second.split('+')]
  if (firstParts.length !== secondParts.length) return false
  return new Set([...firstParts, ...secondParts]).size === secondParts.length
}
