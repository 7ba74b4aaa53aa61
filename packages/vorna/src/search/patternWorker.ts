/** Runs a pattern where it can be stopped from outside. */
import { compileSearch, type IPatternOptions, type ITextMatch, matchString } from './match'

export interface IPatternRequest {
  value: string
  options: IPatternOptions
  texts: readonly string[]
}

addEventListener('message', ({ data }: MessageEvent<IPatternRequest>) => {
  const pattern = compileSearch(data.value, data.options)
  postMessage(data.texts.map((text): ITextMatch[] => matchString(text, pattern)))
})
postMessage('ready')
