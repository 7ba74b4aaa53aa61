import { CLASS_NAMES } from './config'
import type { IVornaOptions } from './types'

/** Makes the editable container and puts it in the place of the host's element, whose attributes it takes. */
export function getContainer(element: HTMLElement, options: IVornaOptions): HTMLElement {
  const container = document.createElement('div')
  for (const { name, value } of element.attributes) container.setAttribute(name, value)
  const { classList } = container
  if (!options.hideQuickInsertHint) classList.add(CLASS_NAMES.VN_SHOW_QUICK_INSERT_HINT)
  if (options.spellcheckHideMarks) classList.add(CLASS_NAMES.VN_HIDE_SPELLING_MARKS)
  if (options.focusMode) classList.add(CLASS_NAMES.VN_FOCUS_MODE)
  classList.add(CLASS_NAMES.VN_EDITOR)
  container.setAttribute('contenteditable', 'true')
  // Without them a screen reader takes letters for its own commands.
  container.setAttribute('role', 'textbox')
  container.setAttribute('aria-multiline', 'true')
  container.setAttribute('autocorrect', 'false')
  container.setAttribute('autocomplete', 'off')
  container.setAttribute('spellcheck', String(options.spellcheckEnabled))
  applyAppearance(container, options)
  element.replaceWith(container)
  return container
}

/** The options that change the size of what is shown. */
export const APPEARANCE = [
  'fontSize',
  'lineHeight',
  'editorFontFamily',
  'codeFontSize',
  'codeFontFamily',
  'wrapCodeBlocks',
] as const satisfies ReadonlyArray<keyof IVornaOptions>

/** Only what the options hold changes; a key that is absent leaves the container alone. */
export function applyAppearance({ style, classList }: HTMLElement, options: Partial<IVornaOptions>) {
  const { fontSize, lineHeight, editorFontFamily, codeFontSize, codeFontFamily } = options
  if (typeof fontSize === 'number') style.setProperty('--vn-font-size', `${fontSize}px`)
  if (typeof lineHeight === 'number') style.setProperty('--vn-line-height', String(lineHeight))
  if (editorFontFamily) style.setProperty('--vn-font-family', editorFontFamily)
  if (typeof codeFontSize === 'number') style.setProperty('--vn-code-font-size', `${codeFontSize}px`)
  if (codeFontFamily) style.setProperty('--vn-code-font-family', codeFontFamily)
  if ('wrapCodeBlocks' in options) classList.toggle(CLASS_NAMES.VN_CODE_WRAP, options.wrapCodeBlocks === true)
}
