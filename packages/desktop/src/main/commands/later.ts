import commands from '../../common/data/commands.json'

/**
 * Features that are still to come. Their commands exist and have their keys; their menu items are shown
 * disabled. Whoever finishes one of them takes its line out.
 *
 * An entry is a command, a preference that an item switches, or a message: that stands for every command and
 * item that sends it.
 */
const LATER: Readonly<Record<string, readonly string[]>> = {
  'update check': ['file.check-update'],
}

const listed = new Set(Object.values(LATER).flat())
const names = new Set([
  ...listed,
  ...commands.filter(({ messages }) => messages.some(({ channel }) => listed.has(channel))).map(({ id }) => id),
])

export const isLater = (name: string): boolean => names.has(name)
