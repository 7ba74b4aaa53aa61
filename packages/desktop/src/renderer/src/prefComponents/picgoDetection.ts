/** Looks for the uploader PicGo again and again while its settings are shown, and seldom when that fails. */
import { reactive } from 'vue'
import { desktop } from '../services/bridge'

const SOON = 3000
const LONGEST = 300_000
/**
 * Milliseconds of 'loading' before 'retry' is shown. The detection itself runs on, and its result
 * still replaces 'retry'.
 */
const PATIENCE = 6000

type Outcome = 'found' | 'missing' | 'failed'

export class PicgoDetection {
  readonly shown = reactive({
    indicator: 'none' as 'none' | 'loading' | 'result' | 'retry',
    /** One more button, which is away for a moment after a click. */
    hasRetest: true,
    /** The user asked for it. */
    isDetecting: false,
    /** Null until the first one has ended. */
    outcome: null as Outcome | null,
    debugInfo: '',
    lastDetection: null as Date | null,
    lastSuccess: null as Date | null,
  })
  /**
   * The one timer of the schedule: `later` clears the old step before it sets the next, so two
   * chains of looks cannot run from it.
   */
  private step: ReturnType<typeof setTimeout> | undefined
  private impatience: ReturnType<typeof setTimeout> | undefined
  /**
   * Detections in a row that threw. A 'missing' outcome leaves the count as it is, and a found
   * PicGo sets it back to 0.
   */
  private failures = 0
  /** Changes when the schedule is stopped: what was under way then plans nothing more. */
  private round = 0

  /** A known result stays in sight a moment longer. */
  start(): void {
    this.stop()
    const look = () => {
      this.wait()
      this.later(SOON, () => this.detectAndPlan())
    }
    // With a known result the next look comes after 4 seconds: 1000 ms of 'result', then SOON
    // under 'loading'. After 'missing', or before any outcome, 'loading' begins at once.
    if (this.shown.outcome === 'found' || this.shown.outcome === 'failed') {
      this.show('result')
      this.later(1000, look)
    } else look()
  }

  stop(): void {
    this.round++
    clearTimeout(this.step)
  }

  /** Nobody looks any more. */
  end(): void {
    this.stop()
    this.show('none')
  }

  retest(): void {
    const { shown } = this
    // `hasRetest` is false during the half second before the detection and `isDetecting` is true
    // while it runs, so further clicks do nothing in either phase.
    if (shown.isDetecting || !shown.hasRetest) return
    shown.hasRetest = false
    setTimeout(async () => {
      Object.assign(shown, { hasRetest: true, isDetecting: true })
      this.wait()
      await this.detect()
      shown.isDetecting = false
    }, 500)
  }

  private later(delay: number, next: () => void): void {
    clearTimeout(this.step)
    this.step = setTimeout(next, delay)
  }

  private show(indicator: PicgoDetection['shown']['indicator']): void {
    clearTimeout(this.impatience)
    this.shown.indicator = indicator
  }

  private wait(): void {
    this.show('loading')
    // Set after `show`, which clears the timer before. On the way from `start`, SOON already uses
    // up 3000 of these 6000 ms.
    this.impatience = setTimeout(() => this.show('retry'), PATIENCE)
  }

  private async detectAndPlan(): Promise<void> {
    const { round } = this
    await this.detect()
    // `stop` may have been called during the await. The outcome is still shown then, but no
    // further look is planned.
    if (round === this.round) this.plan()
  }

  private plan(): void {
    // The pause doubles with each failure: 30 s, 60 s, 120 s, 240 s, and from the fourth failure
    // on 300 s, since 480 s is over the limit.
    const usual = Math.min(30_000 * 2 ** this.failures, LONGEST)
    this.later(document.hidden ? Math.max(2 * usual, 60_000) : usual, () => {
      // Asked again when the time is up: a hidden page or a running retest only puts the look off
      // by another pause.
      if (document.hidden || this.shown.isDetecting) this.plan()
      else void this.detectAndPlan()
    })
  }

  private async detect(): Promise<void> {
    const { shown } = this
    shown.lastDetection = new Date()
    const lines = [
      `Detection time: ${shown.lastDetection.toLocaleString()}`,
      `Platform: ${desktop.process.platform}`,
      'Process type: renderer',
    ]
    let outcome: Outcome = 'failed'
    try {
      // `lines` is filled in place, so what was noted before an error stays in the report.
      outcome = await lookForPicgo(lines)
    } catch (error) {
      console.error('PicGo detection failed:', error)
      lines.push(`✗ Detection error: ${error instanceof Error ? error.message : error}`)
      if (error instanceof Error && error.stack) lines.push(`Error stack: ${error.stack}`)
      this.failures++
    }
    if (outcome === 'found') {
      shown.lastSuccess = new Date()
      this.failures = 0
    }
    shown.outcome = outcome
    shown.debugInfo = lines.join('\n')
    this.show('result')
  }
}

/** Tells in the lines what it did, for whoever wonders why PicGo is not found. */
async function lookForPicgo(lines: string[]): Promise<Outcome> {
  const service = globalThis.commandExists
  if (!service) {
    lines.push('✗ commandExists is not exposed on the window object', 'Was the bridge script loaded?')
    return 'failed'
  }
  lines.push('✓ commandExists is exposed on the window object')
  if (!service.exists) {
    lines.push('✗ commandExists.exists method is unavailable', `Available methods: ${Object.keys(service).join(', ')}`)
    return 'failed'
  }
  lines.push('✓ commandExists.exists method is available', 'Detecting PicGo command...')
  // These two only inform the report; the outcome depends on `picgo` alone.
  for (const command of ['node', 'npm']) lines.push(`${command}: ${(await service.exists(command)) ? '✓' : '✗'}`)
  const isThere = await service.exists('picgo')
  lines.push(`PicGo detection result: ${isThere}`)
  if (isThere) {
    lines.push('✓ PicGo command detected successfully')
    return 'found'
  }
  lines.push(
    '✗ PicGo command not found',
    'Possible causes:',
    '1. PicGo is not installed',
    '2. PATH environment variable issue',
    '3. The application was not started from a shell, so that it has another PATH',
  )
  return 'missing'
}
