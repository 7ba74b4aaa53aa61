/**
 * The promise on which writers rely: whenever the application dies, each file holds its old or its new text,
 * whole, and the next start brings back all that was typed but at most the last second.
 * `FOLIVANE_KILLS=300 npm test -- kills` tries it more often.
 */
import { execFileSync } from 'node:child_process'
import { mkdirSync, mkdtempSync, readFileSync, writeFileSync } from 'node:fs'
import { writeFile } from 'node:fs/promises'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { setTimeout as sleep } from 'node:timers/promises'
import { afterEach, beforeEach, expect, test } from 'vitest'
import { type Application, endApplications, removeFolder, startApplication, storedStates } from './application'

const KILLS = Number(process.env.FOLIVANE_KILLS ?? 6)
const WRITERS = Math.min(KILLS, 3)
/** What may be lost, in milliseconds, on a machine that keeps up. */
const LAST_SECOND = 1000
/** What was typed passes the page, the main process and the disk before it is safe. */
const STATIONS = 3
const LONGEST_SESSION = 4000

let folder: string
beforeEach(() => {
  folder = mkdtempSync(join(tmpdir(), 'folivane-kills-'))
})
afterEach(async () => {
  await endApplications()
  await removeFolder(folder)
})

const HEAD = '# Draft\n\nstart'

/** One tab: what was typed at its end, and when that had become how long. */
class Draft {
  text = ''
  private times: { length: number; at: number }[] = []

  constructor(readonly path: string | null) {}

  async add(word: string, type: (text: string) => Promise<void>): Promise<void> {
    // Whatever was under way when the application died can have arrived.
    this.text += word
    await type(word)
    this.times.push({ length: this.text.length, at: Date.now() })
  }

  lengthAt(time: number): number {
    return this.times.findLast(({ at }) => at <= time)?.length ?? 0
  }

  goOnWith(text: string): void {
    this.text = text
    this.times = [{ length: text.length, at: 0 }]
  }

  /** What the file has of the draft. */
  readFile(): string {
    if (!this.path) return ''
    const onDisk = readFileSync(this.path, 'utf8')
    expect(`${HEAD}${this.text}`.startsWith(onDisk), `The file of "${this.text}" holds "${onDisk}".`).toBe(true)
    expect(onDisk.length).toBeGreaterThanOrEqual(HEAD.length)
    return onDisk.slice(HEAD.length)
  }
}

/** Writes in three tabs, one of them without a file, until the application is killed; then looks what came back. */
class Writer {
  private readonly userData: string
  private readonly drafts: Draft[]
  private words = 0
  private killedAt = 0
  /** The longest that this session has waited for a key or a flushed file: so far behind is the machine itself. */
  private lag = 0

  constructor(
    private readonly home: string,
    private readonly isSource: boolean,
  ) {
    this.userData = join(home, 'data')
    mkdirSync(this.userData, { recursive: true })
    const preferences = { autoSaveDelay: 1000, sourceCodeModeEnabled: isSource }
    writeFileSync(join(this.userData, 'preferences.json'), JSON.stringify(preferences))
    this.drafts = [...['one.md', 'two.md'].map((name) => new Draft(join(home, name))), new Draft(null)]
    for (const { path } of this.drafts) if (path) writeFileSync(path, HEAD)
  }

  async begin(): Promise<void> {
    const application = await startApplication({ args: ['one.md', 'two.md'], cwd: this.home, userData: this.userData })
    await this.untilShown(application, 2)
    await application.press('Control+T')
    await this.untilShown(application, 3)
    // The new tab itself is a change that the last second can take.
    await application.until(async () => this.countStoredTabs() === 3)
    await this.writeUntilKilled(application)
  }

  async goOn(): Promise<void> {
    const application = await startApplication({ userData: this.userData })
    await this.untilShown(application, 3)
    for (const draft of this.drafts) {
      await this.show(application, draft)
      await this.check(application, draft)
    }
    await this.writeUntilKilled(application)
  }

  private countStoredTabs(): number {
    const [state] = storedStates(this.userData)
    return state ? JSON.parse(state).tabs.length : 0
  }

  private async timed(work: () => Promise<void>): Promise<void> {
    const start = Date.now()
    try {
      await work()
    } finally {
      this.lag = Math.max(this.lag, Date.now() - start)
    }
  }

  private async untilShown(application: Application, count: number): Promise<void> {
    const editor = this.isSource ? '.cm-content' : '.vn-editor'
    await application.until(() =>
      application.evaluate(`document.querySelectorAll('.tabs-container > li').length === ${count}
        && document.activeElement.matches('${editor}')`),
    )
  }

  private async show(application: Application, draft: Draft): Promise<void> {
    const tab = `.tabs-container > li:nth-of-type(${this.drafts.indexOf(draft) + 1})`
    await application.click(`${tab} > .filename`)
    await application.until(() => application.evaluate(`document.querySelector('${tab}').matches('.active')`))
    await application.press('Control+End')
  }

  private async check(application: Application, draft: Draft): Promise<void> {
    const lines = this.isSource ? '.cm-line' : '.vn-content'
    const last = await application.evaluate<string>(`[...document.querySelectorAll('${lines}')].at(-1).textContent`)
    const text = draft.path ? last.slice('start'.length) : last
    const comparison = `"${draft.text}" came back as "${text}".`
    expect(draft.text.startsWith(text), comparison).toBe(true)
    const safe = draft.lengthAt(this.killedAt - LAST_SECOND - STATIONS * this.lag)
    expect(text.length, comparison).toBeGreaterThanOrEqual(safe)
    expect(text.length, comparison).toBeGreaterThanOrEqual(draft.readFile().length)
    draft.goOnWith(text)
  }

  private async writeUntilKilled(application: Application): Promise<void> {
    this.lag = 0
    const killed = this.killSoon(application)
    try {
      while (true) {
        await this.timed(() => writeFile(join(this.home, 'probe'), 'text', { flush: true }))
        const draft = this.drafts[Math.floor(Math.random() * this.drafts.length)]!
        await this.show(application, draft)
        for (let count = Math.random() * 20; count > 0; count--)
          await draft.add(`w${++this.words}`, (word) => this.timed(() => application.type(word)))
        if (draft.path && Math.random() < 0.5) await application.press('Control+S')
      }
    } catch (error) {
      if (!this.killedAt) throw error
    }
    await killed
    for (const draft of this.drafts) draft.readFile()
  }

  /** Main process and browser at the same moment. */
  private async killSoon(application: Application): Promise<void> {
    this.killedAt = 0
    const browser = execFileSync('ps', ['-eo', 'pid=,args='])
      .toString()
      .split('\n')
      .filter((line) => line.includes(`=${this.userData}/browser`))
    await sleep(Math.random() * LONGEST_SESSION)
    this.killedAt = Date.now()
    for (const pid of [application.process.pid, ...browser.map((line) => Number.parseInt(line, 10))]) kill(pid)
    await application.kill()
  }
}

function kill(pid: number | undefined): void {
  try {
    if (pid) process.kill(pid, 'SIGKILL')
  } catch {
    // It went with another one.
  }
}

test(
  'a killed application loses nothing but the last second',
  async () => {
    const writers = Array.from({ length: WRITERS }, (_, index) => new Writer(join(folder, `${index}`), index % 2 > 0))
    let left = KILLS
    await Promise.all(
      writers.map(async (writer) => {
        for (let isFirst = true; left-- > 0; isFirst = false) await (isFirst ? writer.begin() : writer.goOn())
      }),
    )
  },
  60_000 + KILLS * 20_000,
)
