/**
 * The engine alone in a page: `npx vite packages/vorna/test/page`. The document is the page's address:
 * `?kb=100` generates a text of that size, `?text=…` takes it as it stands.
 */
import { Vorna } from '../../src'
import '../../src/style/index.css'
import { generateText } from './generateText'

declare global {
  interface Window {
    vorna: Vorna
  }
}

const query = new URLSearchParams(location.search)
const markdown = query.get('text') ?? generateText(Number(query.get('kb') ?? 20) * 1024)
const element = document.getElementById('editor')
if (!element) throw new Error('The page has no element for the editor.')
const vorna = new Vorna(element, { markdown })
window.vorna = vorna
vorna.init()
