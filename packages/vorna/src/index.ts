export * from './i18n'
export type * from './types'
export { Vorna } from './vorna'
