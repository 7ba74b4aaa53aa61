/**
 * The theme, the code font, the width of the page and the user's own style reach a page as the text of four
 * style elements. They stand behind the application's style sheet in the order in which they were made, and
 * are never moved: of equal rules the last one wins.
 */
import { lightLegible, themeGetters } from 'virtual:themes'
import { isDarkThemeId } from '../../../common/theme'
import { COMMON_STYLE_ID, DEFAULT_CODE_FONT_FAMILY, THEME_STYLE_ID } from '../config'
import { desktop } from '../services/bridge'
import { fontFamily } from '../util/fontFamily'

function styleElement(id: string): HTMLElement {
  const known = document.getElementById(id)
  if (known) return known
  const element = document.createElement('style')
  element.id = id
  document.head.append(element)
  return element
}

function writeStyle(id: string, text: string): void {
  styleElement(id).textContent = text
}

/** No theme reaches paper. */
const patchTheme = (css: string): string => `@media not print {\n${css}\n}`

/** Without a theme the engine has its own colours for these two. */
const LIGHT_THEME = `:root {
  --link-color: var(--linkColor);
  --blockquote-border-color: var(--blockquoteBorderColor);
}
${lightLegible}`

/**
 * An unknown id leaves the colours as they are and counts as a light theme. The themes of the house are there at
 * once, others when the promise resolves.
 */
export async function addThemeStyle(theme: string): Promise<void> {
  const element = styleElement(THEME_STYLE_ID)
  const shown = element.dataset.theme
  if (theme === shown) return
  element.dataset.theme = theme
  const sheet = theme === 'light' ? LIGHT_THEME : themeGetters[theme]?.()
  const css = sheet instanceof Promise ? await sheet : sheet
  // Another one was chosen meanwhile.
  if (element.dataset.theme !== theme) return
  if (css !== undefined) element.textContent = patchTheme(css)
  const isDark = isDarkThemeId(theme)
  document.body.classList.toggle('dark', isDark)
  // What the browser draws itself: scroll bars, form fields, the ground under the page.
  document.documentElement.style.colorScheme = isDark ? 'dark' : 'light'
  // Everything changes at once: what fades from colour to colour would be dark on dark for a moment.
  // Before the first theme nothing is shown, and asking would draw the page a time too often.
  if (shown === undefined) return
  for (const animation of document.getAnimations()) if (animation instanceof CSSTransition) animation.finish()
}

/** The text and the space beside it. Anything but a whole number with a unit leaves the width to the theme. */
export function setEditorWidth(value: string): void {
  const width = `calc(100px + ${value})`
  const rule = `:root {\n  --editorAreaWidth: ${width};\n  --editor-area-width: ${width};\n}`
  writeStyle('editor-width', /^\d+(?:ch|px|%)$/.test(value) ? rule : '')
}

interface CommonStyle {
  codeFontFamily: string
  /** Pixels. */
  codeFontSize: number | string
  hideScrollbar?: boolean
}

/** Linux has its emoji in a font that the picker must be told of. */
const getEmojiPickerPatch = (): string =>
  desktop.process.platform === 'linux'
    ? '.vn-emoji-picker section .emoji-wrapper .item span {\n  font-family: sans-serif, "Noto Color Emoji";\n}'
    : ''

export function addCommonStyle({ codeFontFamily, codeFontSize, hideScrollbar = false }: CommonStyle): void {
  const families = [fontFamily(codeFontFamily), DEFAULT_CODE_FONT_FAMILY].filter(Boolean).join(', ')
  writeStyle(
    COMMON_STYLE_ID,
    `${hideScrollbar ? '::-webkit-scrollbar {\n  display: none;\n}\n' : ''}.cm-editor {
  font-family: ${families};
  font-size: ${codeFontSize}px;
}

${getEmojiPickerPatch()}
`,
  )
}

/** Taken as it is. What a theme found readable in its own colours would hide those that the user gives it. */
export function addCustomStyle({ customCss }: { customCss: string }): void {
  const id = 'custom-styles'
  if (!customCss && !document.getElementById(id)) return
  writeStyle(id, customCss)
  document.documentElement.toggleAttribute('data-own-colours', /--[\w-]*color[\w-]*\s*:/i.test(customCss))
}

export function addStyles({ theme, ...common }: CommonStyle & { theme: string }): void {
  addThemeStyle(theme)
  addCommonStyle(common)
}
