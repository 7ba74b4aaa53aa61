/** Where each grammar of the highlighter is. A long list: load it with the first code. */
const FOLDER = '../../../../node_modules/prismjs/components/'
const files = import.meta.glob<unknown>([
  '../../../../node_modules/prismjs/components/prism-*.js',
  '!**/prism-core.js',
  '!**/*.min.js',
])

/** Runs the file that registers a grammar under its component name. */
export async function importGrammar(component: string): Promise<void> {
  const load = files[`${FOLDER}prism-${component}.js`]
  if (!load) throw new Error(`There is no grammar file for ${component}.`)
  await load()
}
