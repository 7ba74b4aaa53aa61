import markdownBody from 'github-markdown-css/github-markdown-light.css?raw'
import katex from 'katex/dist/katex.min.css?raw'
import prism from 'prismjs/themes/prism.css?raw'
import { inlineMathFonts } from './mathFonts'

/** Large, and needed for exported pages only. */
export const baseStyles: readonly string[] = [markdownBody, inlineMathFonts(katex), prism]
