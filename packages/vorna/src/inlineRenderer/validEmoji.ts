import { nameToEmoji } from 'gemoji'

/** What a shortcode's name stands for; nothing for an unknown one. */
export function validEmoji(name: string): { emoji: string } | undefined {
  const emoji = Object.hasOwn(nameToEmoji, name) ? nameToEmoji[name] : undefined
  return emoji ? { emoji } : undefined
}
