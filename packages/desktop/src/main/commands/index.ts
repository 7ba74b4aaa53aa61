/** Every command of the application by its id, so that a key can run it without knowing what it does. */
import type { Win } from 'runtime'
import commands from '../../common/data/commands.json'

/** Null when no window has the focus. */
export type Target = Win | null | undefined
export type Action = (win?: Target, ...args: unknown[]) => unknown

/** "edit.copy-as-html" is `EDIT_COPY_AS_HTML`; a few names differ from their ids. */
export const COMMANDS: Readonly<Record<string, string>> = Object.freeze(
  Object.fromEntries(commands.map(({ constant, id }) => [constant, id])),
)

export class CommandManagerClass {
  private readonly _commands = new Map<string, Action>()

  add(id: string, action: Action): void {
    if (this._commands.has(id)) throw new Error(`Command with id="${id}" already exists.`)
    this._commands.set(id, action)
  }

  remove(id: string): boolean {
    return this._commands.delete(id)
  }

  has(id: string): boolean {
    return this._commands.has(id)
  }

  /** The window comes first among the arguments. */
  execute(id: string, ...args: Parameters<Action>): unknown {
    const action = this._commands.get(id)
    if (!action) throw new Error(`No command found with id="${id}"`)
    return action(...args)
  }

  __verifyDefaultCommands(): void {
    for (const id of Object.values(COMMANDS))
      if (!this.has(id)) console.error(`[DEBUG] Default command with id="${id}" isn't available!`)
  }
}

export const commandManagerInstance = new CommandManagerClass()
