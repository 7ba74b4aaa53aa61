import { createRuntime } from 'runtime'

/** The one desktop of this process. Creating it starts nothing: handlers may register before `start`. */
export const runtime = createRuntime()
