/** What the description of a chart says of addresses. */

function* walk(value: unknown): Generator<unknown> {
  yield value
  if (typeof value === 'object' && value !== null) for (const part of Object.values(value)) yield* walk(part)
}

/** Of the data sources of a chart. Those that it would compute are left out. */
export function findDataAddresses(spec: object): string[] {
  const found = new Set<string>()
  for (const value of walk(spec)) {
    if (typeof value !== 'object' || value === null || !('data' in value) || !Array.isArray(value.data)) continue
    for (const source of value.data) if (typeof source?.url === 'string') found.add(source.url)
  }
  return [...found]
}

/** Everything that stands as a text of its own in the description, or in a table inside it. */
export function findNamedAddresses(description: object): ReadonlySet<string> {
  const found = new Set<string>()
  for (const value of walk(description)) {
    if (typeof value !== 'string') continue
    found.add(value)
    if (value.includes('\n')) for (const cell of value.split(/[\n\r\t,;"]+/)) found.add(cell)
  }
  return found
}
