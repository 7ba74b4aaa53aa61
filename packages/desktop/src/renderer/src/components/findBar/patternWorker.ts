/** Runs a pattern where it can be stopped from outside. */
addEventListener('message', ({ data }: MessageEvent<{ source: string; flags: string; texts: string[] }>) => {
  const pattern = new RegExp(data.source, data.flags)
  for (const text of data.texts) for (const _ of text.matchAll(pattern));
  postMessage('done')
})
