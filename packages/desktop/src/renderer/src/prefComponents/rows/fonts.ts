/** Families that the application brings along. */
const BUNDLED_PROPORTIONAL_FONTS: readonly string[] = ['Open Sans']
const BUNDLED_MONOSPACE_FONTS: readonly string[] = ['DejaVu Sans Mono']

/** A list of code fonts holds every installed family too: which of them have one width cannot be told. */
export function withBundledFonts(installed: readonly string[], onlyMonospace: boolean): string[] {
  const bundled = onlyMonospace ? BUNDLED_MONOSPACE_FONTS : BUNDLED_PROPORTIONAL_FONTS
  return [...bundled.filter((family) => !installed.includes(family)), ...installed]
}
