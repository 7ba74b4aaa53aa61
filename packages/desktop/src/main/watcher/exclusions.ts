import type { Stats } from 'node:fs'
import { relative } from 'node:path'
import picomatch from 'picomatch'
import { hasMarkdownExtension } from '../../common/filesystem'

/**
 * Folders of packages and archives that look like folders hold no documents, only a great many files. What is moved
 * from another disk is no document yet.
 */
const NEVER_WATCHED = /(?:^|[\\/])(?:node_modules|\.folivane-move-)|.\.asar/s

/**
 * The question that a folder's watch asks for each path it meets, of a link without knowing where it leads.
 * `getPatterns` gives globs: one without a slash fits names, any other fits the path below the watched folder or the
 * whole path.
 */
export function createExclusions(root: string, getPatterns: () => string[]) {
  let compiled = { source: '', fits: (_path: string): boolean => false }

  const isExcluded = (path: string): boolean => {
    const patterns = getPatterns()
    const source = patterns.join('\n')
    if (source !== compiled.source) compiled = { source, fits: compile(patterns) }
    return compiled.fits(path) || compiled.fits(relative(root, path))
  }

  return (path: string, stats?: Pick<Stats, 'isDirectory'>): boolean => {
    if (NEVER_WATCHED.test(path)) return true
    if (!stats) return false
    if (stats.isDirectory()) return path !== root && isExcluded(path)
    return !hasMarkdownExtension(path) || isExcluded(path)
  }
}

function compile(patterns: string[]): (path: string) => boolean {
  const globs = patterns.map((pattern) => pattern.trim().replace(/(?<=.)\/$/, '')).filter(Boolean)
  const options = { dot: true, windows: process.platform === 'win32' }
  const matchers = globs.map((glob) => picomatch(glob, { ...options, basename: !glob.includes('/') }))
  return (path) => matchers.some((matches) => matches(path))
}
