/** The plain-text editor: what it can do, and how its text and caret are read and set. */
import { defaultKeymap, history, historyKeymap, isolateHistory, redo, undo } from '@codemirror/commands'
import { forceParsing, syntaxHighlighting } from '@codemirror/language'
import { Compartment, EditorSelection, EditorState, type Extension, type Text, Transaction } from '@codemirror/state'
import {
  EditorView,
  highlightActiveLine,
  highlightActiveLineGutter,
  keymap,
  lineNumbers,
  type ViewUpdate,
} from '@codemirror/view'
import type { IIndexCursor, ILineColumn, ILineInSight, ITextSteps } from 'vorna'
import { changeBetween } from 'vorna/utils'
import { sourceStyleOf } from '../../../../common/theme'
import { indentationKeys } from './indentation'
import { classHighlighter, markdownMath } from './markdownMath'
import { searchMarks } from './searchMarks'

type TextDirection = 'ltr' | 'rtl'
interface SourceEditorLook {
  theme: string
  textDirection: TextDirection
  /** What a screen reader calls the text. */
  name: string
}

const LABELLED_LINES = 10

const look = new Compartment()

function extensionsFor({ theme, textDirection, name }: SourceEditorLook): Extension {
  const style = sourceStyleOf(theme)
  return [
    EditorView.editorAttributes.of({ class: `cm-s-${style}`, dir: textDirection }),
    EditorView.contentAttributes.of({ 'aria-label': name, tabindex: '0' }),
    EditorView.darkTheme.of(style !== 'default'),
  ]
}

const layout = EditorView.theme({
  '.cm-scroller': { fontFamily: 'inherit', lineHeight: 'inherit' },
  '.cm-lineNumbers': { minWidth: '6ch' },
  '&.cm-focused': { outline: 'none' },
})

/** A state of its own for each document, so that no undo step leads into another one. */
export function createState(
  markdown: string,
  appearance: SourceEditorLook,
  onUpdate: (update: ViewUpdate) => void,
): EditorState {
  return EditorState.create({
    doc: markdown,
    extensions: [
      // A lone carriage return belongs to the text; what is pasted gets the line ends of the document.
      EditorState.lineSeparator.of('\n'),
      EditorView.clipboardInputFilter.of((text) => text.replace(/\r\n?/g, '\n')),
      lineNumbers({
        formatNumber: (line) => (line === 1 || line % LABELLED_LINES === 0 ? String(line) : ''),
      }),
      highlightActiveLine(),
      highlightActiveLineGutter(),
      EditorView.lineWrapping,
      history(),
      keymap.of([...indentationKeys, ...defaultKeymap, ...historyKeymap]),
      markdownMath,
      syntaxHighlighting(classHighlighter),
      layout,
      searchMarks,
      look.of(extensionsFor(appearance)),
      EditorView.updateListener.of(onUpdate),
    ],
  })
}

export function setLook(view: EditorView, appearance: SourceEditorLook): void {
  view.dispatch({ effects: look.reconfigure(extensionsFor(appearance)) })
}

/** The nearest position when the text has become shorter. */
function positionOf(doc: Text, { line, ch }: ILineColumn): number {
  const { from, length } = doc.line(Math.min(Math.max(line + 1, 1), doc.lines))
  return from + Math.min(Math.max(ch, 0), length)
}
export const selectionOf = (doc: Text, { anchor, focus }: IIndexCursor): EditorSelection =>
  EditorSelection.single(positionOf(doc, anchor), positionOf(doc, focus))

/**
 * An edit makes only the branches anew that lead to it, and the text of all others is kept. Put together with
 * "+", which copies nothing.
 */
const texts = new WeakMap<Text, string>()
export function textOf(doc: Text): string {
  const known = texts.get(doc)
  if (known !== undefined) return known
  const text = doc.children ? doc.children.map(textOf).reduce((head, tail) => `${head}\n${tail}`) : doc.toString()
  texts.set(doc, text)
  return text
}

/** The undo steps of a state as texts. The oldest are forgotten some time, and the first text is another one then. */
export function stepsSince(state: EditorState, start: string): ITextSteps {
  const textsBy = (command: typeof undo): string[] => {
    const texts: string[] = []
    let current = state
    const dispatch = (step: Transaction) => {
      current = step.state
    }
    while (command({ state: current, dispatch })) texts.push(textOf(current.doc))
    return texts
  }
  const past = [textOf(state.doc), ...textsBy(undo)].reverse()
  return { done: past.slice(past.indexOf(start) + 1), undone: textsBy(redo) }
}

/** The whole text and the caret in it, the earlier end first. */
export function getMarkdownAndCursor({ state: { doc, selection } }: EditorView): {
  markdown: string
  cursor: IIndexCursor
} {
  const { from, to } = selection.main
  return { markdown: textOf(doc), cursor: { anchor: placeOf(doc, from), focus: placeOf(doc, to) } }
}

function placeOf(doc: Text, position: number): ILineColumn {
  const { number, from } = doc.lineAt(position)
  return { line: number - 1, ch: position - from }
}

/** Pixels: a line of which less can be seen is not read. */
const SEEN = 15
/** Pixels: what has not moved may have been rounded. */
const SAME = 2

/**
 * What stays in its place when the rendered document comes back: the line that the last one has put there if nobody has
 * moved on, or the caret's, or else the first that can be seen.
 */
export function lineInSight(view: EditorView, container: HTMLElement, given?: ILineInSight): ILineInSight {
  const { doc, selection } = view.state
  const { top, bottom, left, width } = container.getBoundingClientRect()
  const topOf = (position: number) => view.coordsAtPos(position)?.top ?? Number.NEGATIVE_INFINITY
  if (given && Math.abs(topOf(positionOf(doc, given)) - given.top) < SAME) return given
  const caret = topOf(selection.main.head)
  if (caret >= top && caret < bottom) return { ...placeOf(doc, selection.main.head), top: caret }
  const first = view.posAtCoords({ x: left + width / 2, y: top + SEEN }, false)
  return { ...placeOf(doc, first), top: Math.max(topOf(first), top - SEEN) }
}

/** Milliseconds: a busy machine needs them for a long document, and what is coloured later moves the lines. */
const PARSING_TIME = 400

/** Lines wrap by their colours and fonts, and the editor guesses how high those are that it has not drawn yet. */
export function showLine(view: EditorView, line: ILineInSight, container: HTMLElement): void {
  const { doc } = view.state
  const position = positionOf(doc, line)
  forceParsing(view, doc.lineAt(position).to, PARSING_TIME)
  const yMargin = line.top - container.getBoundingClientRect().top
  for (let pass = 0; pass < 2; pass++) {
    view.dispatch({ effects: EditorView.scrollIntoView(position, { y: 'start', yMargin }) })
    // It draws what it is asked about.
    view.coordsAtPos(position)
  }
}

/**
 * What another program has made of the document. No undo step brings the old text back, unless the writer has chosen
 * the new one. A line that is still there stays where the reader sees it.
 */
export function replaceText(view: EditorView, markdown: string, container: HTMLElement, isStep = false): void {
  const old = textOf(view.state.doc)
  if (old === markdown) return
  const first = view.lineBlockAtHeight(container.getBoundingClientRect().top - view.documentTop)
  const { start, end, growth } = changeBetween(old, markdown)
  const changes = view.state.changes({ from: start, to: end, insert: markdown.slice(start, end + growth) })
  view.dispatch({ changes, annotations: isStep ? isolateHistory.of('full') : Transaction.addToHistory.of(false) })
  const isKept = first.from <= start || first.from >= end
  const moved = view.lineBlockAt(changes.mapPos(first.from)).top - first.top
  if (isKept) container.scrollTop += moved / container.currentCSSZoom
}

export function setCursorAtFirstLine(view: EditorView): void {
  view.focus()
  view.dispatch({ selection: { anchor: 0 }, scrollIntoView: true })
}
