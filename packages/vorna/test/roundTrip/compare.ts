import { micromark } from 'micromark'
import { gfm, gfmHtml } from 'micromark-extension-gfm'
import { type IMarkdownToStateOptions, MarkdownToState } from '../../src/state/markdownToState'
import { ExportMarkdown, type IExportMarkdownOptions } from '../../src/state/stateToMarkdown'
import type { IBlockState } from '../../src/types'

/** What the reference renderer knows of the dialect. */
export const GFM: Partial<IMarkdownToStateOptions> = { footnote: true, math: false, frontMatter: false }
export const WHOLE_DIALECT: Partial<IMarkdownToStateOptions> = { footnote: true }

export const read = (markdown: string, options: Partial<IMarkdownToStateOptions>) =>
  new MarkdownToState(options).generate(markdown)
export const write = (states: readonly IBlockState[], options?: IExportMarkdownOptions) =>
  new ExportMarkdown({ reader: new MarkdownToState(WHOLE_DIALECT), ...options }).generate(states)

/**
 * A state without what the writer's rules may change in it. Both sides of a comparison go through here; whatever
 * else differs is damage.
 */
export function settled(states: readonly IBlockState[]): unknown[] {
  return states.map((state) => {
    if ('children' in state) {
      const children = settled(state.children)
      // Blocks in an item are always separated by an empty line, which makes a tight list loose; so does a list of
      // plain and task items, which is written as several lists.
      if ('meta' in state && 'loose' in state.meta) return { ...state, meta: { ...state.meta, loose: null }, children }
      return { ...state, children }
    }
    switch (state.name) {
      case 'code-block':
        // Indented code that the block above would take in is fenced, and a fence is longer than any in the code.
        return { name: state.name, lang: state.meta.lang, text: state.text }
      case 'thematic-break':
        // After a marker of the same characters, and at the start of a document, a break gets other ones.
        return state.name
      case 'paragraph':
        // After a marker or under a list, spaces before the text would change where it belongs.
        return { ...state, text: state.text.replace(/^[ \t]+/, '') }
      default:
        return state
    }
  })
}

/** The reference renderer's HTML without what the writer's rules may change in it. */
export function settledHtml(markdown: string): string {
  const html = micromark(markdown, {
    allowDangerousHtml: true,
    extensions: [gfm()],
    htmlExtensions: [
      gfmHtml(),
      // All lists loose: see above.
      {
        enter: {
          paragraph() {
            this.lineEndingIfNeeded()
            this.tag('<p>')
          },
        },
        exit: {
          paragraph() {
            this.tag('</p>')
          },
        },
      },
    ],
  })
  return (
    html
      .replace(/>\s+</g, '><')
      // Code without a line gets its one, empty line.
      .replace(/(<code[^>]*>)\n(?=<\/code>)/g, '$1')
      // A list of plain and task items is written as several lists, ticked boxes with a small "x".
      .replaceAll(' class="contains-task-list"', '')
      .replaceAll('</ul><ul>', '')
      .replaceAll('[X]', '[x]')
      .replace(/(type="checkbox"[^>]*>)\s+/g, '$1 ')
      .trim()
  )
}
