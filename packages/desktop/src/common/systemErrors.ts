/** By how the system's own words begin: a full table of watched files has the same code as a full disk. */
const PROBLEMS = {
  EEXIST: 'exists',
  ENOENT: 'gone',
  EACCES: 'noPermission',
  EPERM: 'noPermission',
  EROFS: 'noPermission',
  'ENOSPC: no space': 'diskFull',
  EDQUOT: 'diskFull',
}

type Translate = (key: string, parameters: { name: string }) => string

/** What happened to the file or folder of that name, where the system only gives a code. */
export function explainError(message: string, name: string, t: Translate, isReading = false): string {
  const problem = Object.entries(PROBLEMS).find(([start]) => message.startsWith(start))?.[1]
  if (!problem) return message
  return t(`sideBar.problems.${isReading && problem === 'noPermission' ? 'unreadable' : problem}`, { name })
}
