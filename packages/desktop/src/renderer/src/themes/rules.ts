/** The rules that many themes share, with the colours of one of them. */
type Values = Readonly<Record<string, string>>

/**
 * Where a colour is written twice, the later `var()` line wins, so a changed custom property shows
 * without building this text again; the literal above it serves only an engine that cannot parse
 * `var()`. Both lines of a pair must agree on `!important`, or the literal would beat the
 * variable. `chromeBorder` is written as a literal alone and stays fixed once the string is built.
 * A key missing from `values` raises no error here: the word "undefined" lands in the CSS, and the
 * engine drops that declaration.
 */
export const paletteRules = (values: Values): string => `::-webkit-scrollbar {
  background: ${values.editorBgColor};
  background: var(--editorBgColor);
}

.vn-front-menu, .vn-float-wrapper {
  box-shadow: 0 4px 8px 0 ${values.floatShadow} !important;
  box-shadow: 0 4px 8px 0 var(--floatShadow) !important;
}

.side-bar {
  border-right: 1px solid ${values.chromeBorder} !important;
}

.recent-files-projects a, .open-project a {
  box-shadow: none !important;
}

.editor-tabs {
  box-shadow: none !important;
}

.editor-tabs::after {
  content: "";
  position: absolute;
  bottom: 0;
  left: 0;
  right: 0;
  border-bottom: 1px solid ${values.chromeBorder};
  z-index: 1;
}

.editor-tabs .tabs-container::after {
  content: "";
  position: absolute;
  bottom: 0;
  left: 0;
  right: 0;
  border-bottom: 1px solid ${values.chromeBorder};
  z-index: 2;
}

.tabs-container > li, .tabs-container > li.active {
  background: ${values.editorBgColor} !important;
  background: var(--editorBgColor) !important;
}

.open-project button, .recent-files-projects button {
  box-shadow: none !important;
}

:not(pre) > code[class*="language-"], pre:not(.cm-line), pre[class*="language-"], pre.vn-code-block {
  background: ${values.codeBlockBgColor} !important;
  background: var(--codeBlockBgColor) !important;
  border: none !important;
}

.vn-thematic-break:not(.vn-active)::before {
  border-top: 2px dashed ${values.editorColor10} !important;
  border-top: 2px dashed var(--editorColor10) !important;
  background: none !important;
}

figure.vn-active.vn-math-block > div.vn-math-preview, figure.vn-active.vn-diagram-block > div.vn-diagram-preview {
  box-shadow: 0 3px 8px 0 ${values.floatShadow} !important;
  box-shadow: 0 3px 8px 0 var(--floatShadow) !important;
}`

/** What is common to all code. */
export const codeGround = (colours: Values): string => `code[class*="language-"] {
  color: ${colours.text};
  text-align: left;
  white-space: pre;
  word-spacing: normal;
  word-break: normal;
  word-wrap: normal;
  -moz-tab-size: 4;
  -o-tab-size: 4;
  tab-size: 4;
  hyphens: none;
  overflow: visible;
}
:not(pre) > code[class*="language-"] {
  background: ${colours.background};
}
:not(pre) > code[class*="language-"] {
  padding: 0.1em;
  border-radius: 0.3em;
  white-space: normal;
}
.token.comment,
.token.prolog,
.token.doctype,
.token.cdata {
  color: ${colours.comment};
}
.token.punctuation {
  color: ${colours.punctuation};
}`

/**
 * Order and specificity decide here. `.language-css .token.string` is more specific than the plain
 * `.token.string`, so strings inside CSS code take `operator` while others take `string`.
 * `.token.important` stands in two rules that add up: the colour of `regex` and bold type.
 * Inserted and deleted tokens get only a text colour, from `string` and `property`; the rules of
 * `CHANGED_LINES` have the same specificity, so they must come after this text for their own
 * colours to win.
 */
export const codeTokens = (colours: Values): string => `.namespace {
  opacity: 0.7;
}
.token.property,
.token.tag,
.token.constant,
.token.symbol,
.token.deleted {
  color: ${colours.property};
}
.token.boolean,
.token.number {
  color: ${colours.number};
}
.token.selector,
.token.attr-name,
.token.string,
.token.char,
.token.builtin,
.token.inserted {
  color: ${colours.string};
}
.token.operator,
.token.entity,
.token.url,
.language-css .token.string,
.style .token.string {
  color: ${colours.operator};
}
.token.atrule,
.token.attr-value,
.token.function,
.token.class-name {
  color: ${colours.function};
}
.token.keyword {
  color: ${colours.keyword};
}
.token.regex,
.token.important,
.token.variable {
  color: ${colours.regex};
}
.token.important,
.token.bold {
  font-weight: bold;
}
.token.italic {
  font-style: italic;
}
.token.entity {
  cursor: help;
}`

/** The lines that a listing of changes adds and takes away. */
export const CHANGED_LINES = `.token.inserted {
  color: #22863a;
  background: #f0fff4;
}
.token.deleted {
  color: #b31d28;
  background: #ffeef0;
}`
