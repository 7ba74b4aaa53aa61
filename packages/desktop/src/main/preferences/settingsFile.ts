/**
 * One settings file: a JSON object, checked as a whole, written atomically. What is torn or broken on disk costs only
 * the values that nobody can read any more; the file is kept beside then. The values are read from
 * disk once; what somebody edits in the file by hand while the application runs survives the next write.
 */
import { EventEmitter } from 'node:events'
import { accessSync, constants, copyFileSync, realpathSync, renameSync, statSync } from 'node:fs'
import { join } from 'node:path'
import { escape as escapeHtml } from 'es-toolkit'
import type { Win } from 'runtime'
import type { PreferenceEntry } from '../../common/preferences'
import { replaceFileSync } from '../filesystem/replaceFile'
import { readSmallFile } from '../filesystem/smallFiles'
import { t } from '../i18n'
import { push } from '../ipc'
import { log } from '../logger'
import { runtime } from '../runtime'
import { tellFailure } from '../tellFailure'
import { readDamagedJson } from './damagedJson'

export type Settings = Record<string, unknown>
export type SettingsSchema = Readonly<Record<string, PreferenceEntry>>

function violation(value: unknown, entry: SettingsSchema[string]): string | null {
  const { type, enum: members, minimum, maximum, pattern, items } = entry
  if (type === 'array' ? !Array.isArray(value) : type && typeof value !== type) return `must be ${type}`
  if (members && !members.some((member) => member === value))
    return `must be equal to one of the allowed values (${members.join(', ')})`
  if (typeof value === 'number') {
    if (minimum !== undefined && value < minimum) return `must be >= ${minimum}`
    if (maximum !== undefined && value > maximum) return `must be <= ${maximum}`
  }
  if (typeof value === 'string' && pattern !== undefined && !new RegExp(pattern, 'u').test(value))
    return `must match pattern "${pattern}"`
  if (Array.isArray(value) && items && value.some((item) => typeof item !== items.type))
    return `must hold only values of type ${items.type}`
  return null
}

const isRecord = (value: unknown): value is Settings =>
  typeof value === 'object' && value !== null && !Array.isArray(value)

/** Emits `changed` with the new values once they hold. They are shared by all listeners: read only. */
export class SettingsFile<Values extends object> extends EventEmitter<{ changed: [Readonly<Settings>] }> {
  private readonly path: string
  /** Whether the file was there when this object was made. */
  protected readonly existed: boolean
  /** Where the file lies as it was found, if not all of it could be read. */
  protected readonly damaged: string | undefined
  private hasToldDamage = false
  /** What stands in the file's place must stay, so the values last as long as this run. */
  private isBlocked = false
  /** Why the last values could not be stored. */
  private failure: { error: unknown; isTold: boolean } | null = null
  private values: Settings
  /** The file as we know it; another value means that somebody else wrote it. */
  private stamp: string

  /** Keys that the schema lacks are kept unchecked. `migrate` mends what earlier versions stored, before the check. */
  constructor(
    folder: string,
    name: string,
    private readonly schema: SettingsSchema,
    migrate?: (values: Settings) => Settings,
  ) {
    super()
    this.path = join(folder, `${name}.json`)
    this.damaged = this.clearPlace()
    this.stamp = this.readStamp()
    this.existed = this.stamp !== ''
    let stored: Settings = {}
    let problem: unknown
    try {
      if (this.existed) stored = this.read()
    } catch (error) {
      problem = error
      stored = this.readRest()
    }
    const migrated = migrate ? migrate(stored) : stored
    const refused = this.violations(migrated)
    const sound = Object.entries(migrated).filter(([key]) => !refused.has(key))
    this.values = Object.fromEntries(sound)
    if (refused.size > 0) problem = new Error([...refused.values()].join('; '))
    if (problem) {
      this.damaged = this.keepAs(`${this.path}.damaged`, copyFileSync)
      log.error(`Settings that cannot be read have their defaults again; the file is kept as ${this.damaged}:`, problem)
    }
    if (problem || migrated !== stored) this.write(this.values)
  }

  /** Moves away what cannot be read at all: a folder, a pipe, somebody else's file. Answers where it lies then. */
  private clearPlace(): string | undefined {
    try {
      const stat = statSync(this.path, { throwIfNoEntry: false })
      if (!stat) return undefined
      if (!stat.isFile()) throw new Error(`${this.path} is not a file.`)
      accessSync(this.path, constants.R_OK)
      return undefined
    } catch (problem) {
      log.error('Settings that cannot be read have their defaults:', problem)
    }
    return this.keepAs(`${this.path}.${Date.now()}.damaged`, renameSync)
  }

  /** Answers where the file lies then. */
  private keepAs(other: string, put: (from: string, to: string) => void): string {
    try {
      put(this.path, other)
      return other
    } catch (error) {
      log.error('Settings cannot be stored in this run:', error)
      this.isBlocked = true
      return this.path
    }
  }

  private readRest(): Settings {
    const values = readDamagedJson(readSmallFile(this.path))
    return isRecord(values) ? values : {}
  }

  /** Its owner vouches for every key. */
  getAll(): Values {
    return structuredClone(this.values) as Values
  }

  getItem<Key extends keyof Values & string>(key: Key): Values[Key] {
    return structuredClone(this.values[key]) as Values[Key]
  }

  /** An invalid value throws: nothing is stored, nothing announced. A valid one is always announced. */
  setItem(key: string, value: unknown): void {
    this.write({ ...this.current(), [key]: value })
    this.emit('changed', { [key]: value })
  }

  /** Each key is stored and announced by itself, in order; the first invalid one ends it. */
  setItems(settings: Settings): void {
    for (const [key, value] of Object.entries(settings)) this.setItem(key, value)
  }

  /** Leaves no other keys. */
  protected replace(values: Settings): void {
    this.write({ ...values })
  }

  /** A page learns all values, and the first one that some of them were lost or cannot be stored. */
  sendTo(win: Win): void {
    push(win, 'ov::user-preference', this.getAll() as Settings)
    this.tellUnstored(win)
    if (!this.damaged || this.hasToldDamage) return
    this.hasToldDamage = true
    push(win, 'ov::show-notification', {
      title: t('error.settingsDamaged'),
      type: 'warning',
      message: t('error.settingsDamagedDetail', { path: escapeHtml(this.damaged) }),
      time: 20_000,
    })
  }

  private write(values: Settings): void {
    this.check(values)
    if (!this.isBlocked) this.store(values)
    this.values = structuredClone(values)
    this.stamp = this.readStamp()
  }

  /** What finds no room, or no leave to be written, holds all the same until the application ends. */
  private store(values: Settings): void {
    try {
      // Some people keep their settings elsewhere and leave a link here.
      const target = this.readStamp() ? realpathSync(this.path) : this.path
      replaceFileSync(target, `${JSON.stringify(values, undefined, 2)}\n`)
      this.failure = null
    } catch (error) {
      log.error('Settings cannot be stored:', error)
      this.failure ??= { error, isTold: false }
      this.tellUnstored(runtime.focusedWindow ?? runtime.windows[0])
    }
  }

  private tellUnstored(win: Win | undefined): void {
    if (!win || !this.failure || this.failure.isTold) return
    this.failure.isTold = true
    tellFailure(win, t('error.settingsUnstored'), this.failure.error)
  }

  private current(): Settings {
    if (this.readStamp() === this.stamp) return this.values
    try {
      const edited = this.read()
      this.check(edited)
      return edited
    } catch {
      // Half-made edits of somebody else; what we know is sound.
      return this.values
    }
  }

  private read(): Settings {
    let values: unknown
    try {
      values = JSON.parse(readSmallFile(this.path))
    } catch (error) {
      throw new Error(`${this.path} cannot be read: ${error instanceof Error ? error.message : error}`, {
        cause: error,
      })
    }
    if (!isRecord(values)) throw new Error(`${this.path} does not hold a JSON object.`)
    return values
  }

  /** What is wrong, by key. */
  private violations(values: Settings): Map<string, string> {
    const found = new Map<string, string>()
    for (const [key, entry] of Object.entries(this.schema)) {
      const problem = Object.hasOwn(values, key) ? violation(values[key], entry) : null
      if (problem) found.set(key, `\`${key}\` ${problem}`)
    }
    return found
  }

  private check(values: Settings): void {
    const violations = [...this.violations(values).values()]
    if (violations.length > 0) throw new Error(`Config schema violation: ${violations.join('; ')} (${this.path})`)
  }

  /** Empty while no file is there. */
  private readStamp(): string {
    if (this.isBlocked) return ''
    const stat = statSync(this.path, { throwIfNoEntry: false })
    return stat?.isFile() ? `${stat.mtimeMs} ${stat.size} ${stat.ino}` : ''
  }
}
