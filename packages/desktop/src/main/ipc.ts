/**
 * The main process's end of the channel table: names, payloads and answers come from `common/channels`.
 * Each channel has one handler. Payloads arrive from a page, so a handler checks what it acts on.
 */
import type { Win } from 'runtime'
import type { InvokeChannels, PushChannels, SendChannels, SyncChannels } from '../common/channels'
import { runtime } from './runtime'

/** One-way messages of a page; `win` is the window that sent it. */
export function onMessage<C extends keyof SendChannels>(
  channel: C,
  handler: (win: Win, ...args: SendChannels[C]) => void | Promise<void>,
): void {
  runtime.ipc.on(channel, (win, ...args) => handler(win, ...(args as SendChannels[C])))
}

/** Requests of a page; what the handler throws rejects the page's promise. */
export function handleMessage<C extends keyof InvokeChannels>(
  channel: C,
  handler: (win: Win, ...args: InvokeChannels[C][0]) => InvokeChannels[C][1] | Promise<InvokeChannels[C][1]>,
): void {
  runtime.ipc.handle(channel, (win, ...args) => handler(win, ...(args as InvokeChannels[C][0])))
}

/** The page stands still until the answer is there. */
export function answerSync<C extends keyof SyncChannels>(
  channel: C,
  handler: (win: Win, ...args: SyncChannels[C][0]) => SyncChannels[C][1],
): void {
  runtime.ipc.onSync(channel, (win, ...args) => handler(win, ...(args as unknown[] as SyncChannels[C][0])))
}

/** Sends to the page of one window; nothing happens when the window has gone. */
export function push<C extends keyof PushChannels>(
  win: Win | null | undefined,
  channel: C,
  ...args: PushChannels[C]
): void {
  if (win && !win.isDestroyed) win.send(channel, ...args)
}

/** A window can close between a request and its answer, which is nobody's fault. */
export function ignoreClosed(): void {}
