/**
 * For tests of an application: drives a window the way a person would, with real keys and clicks that go
 * through the browser, headless or visible.
 */
import { writeFileSync } from 'node:fs'
import type { Win } from './types'
import { PageWindow } from './window'

function asPage(win: Win): PageWindow {
  if (win instanceof PageWindow) return win
  throw new TypeError('Only windows of this layer can be driven.')
}

/** Value of an expression in the page's own world; a promise is awaited. */
export async function evaluate<T = unknown>(win: Win, expression: string): Promise<T> {
  return (await asPage(win).evaluate(expression)) as T
}

export async function screenshot(win: Win, file?: string): Promise<Buffer> {
  const { data } = await asPage(win).session.send('Page.captureScreenshot', { format: 'png' })
  const png = Buffer.from(data, 'base64')
  if (file) writeFileSync(file, png)
  return png
}
