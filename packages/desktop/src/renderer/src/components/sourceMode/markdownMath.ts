/**
 * GitHub-flavoured Markdown with front matter, and TeX between dollar signs. Built from the parser's parts: the ready-made
 * language would bring its own typing helpers and a third more code. The languages of code blocks load when
 * one is first named.
 */
import {
  defineLanguageFacet,
  indentNodeProp,
  Language,
  LanguageDescription,
  ParseContext,
  StreamLanguage,
} from '@codemirror/language'
import { languages } from '@codemirror/language-data'
import { stexMath } from '@codemirror/legacy-modes/mode/stex'
import { yaml } from '@codemirror/legacy-modes/mode/yaml'
import { Tag, tagHighlighter, tags } from '@lezer/highlight'
import {
  type BlockContext,
  type Element,
  GFM,
  type InlineContext,
  type Line,
  type MarkdownConfig,
  parseCode,
  parser,
} from '@lezer/markdown'

const tex = StreamLanguage.define({ ...stexMath, blankLine() {} }).parser

const DOLLAR = 36
/** A single dollar opens math only when one closes it on the same line, with something between them. */
const SPANS = [/\$\$[\s\S]*?\$\$/y, /\$(?!\$)[^$\n]*?[^$\\\n]\$(?!\$)/y]

function mathElement(context: InlineContext | BlockContext, from: number, source: string): Element {
  const width = source[1] === '$' ? 2 : 1
  const to = from + source.length
  const mark = (at: number) => context.elt('MathMark', at, at + width)
  return context.elt(width > 1 ? 'BlockMath' : 'InlineMath', from, to, [
    mark(from),
    context.elt(tex.parse(source.slice(width, -width)), from + width),
    mark(to - width),
  ])
}

const opensBlock = (line: Line): boolean => /^\$\$(?!.*\$\$)/.test(line.text.slice(line.pos))

const mathTag = Tag.define('math')
const blockMathTag = Tag.define('blockMath', mathTag)
const mathMarkTag = Tag.define('mathMark')

const math: MarkdownConfig = {
  defineNodes: [
    { name: 'InlineMath', style: { 'InlineMath/...': mathTag } },
    { name: 'BlockMath', block: true, style: { 'BlockMath/...': blockMathTag } },
    { name: 'MathMark', style: mathMarkTag },
  ],
  parseInline: [
    {
      name: 'Math',
      before: 'Escape',
      parse(context, next, position) {
        if (next !== DOLLAR) return -1
        for (const pattern of SPANS) {
          pattern.lastIndex = position - context.offset
          const source = pattern.exec(context.text)?.[0]
          if (source) return context.addElement(mathElement(context, position, source))
        }
        return -1
      },
    },
  ],
  parseBlock: [
    {
      name: 'BlockMath',
      before: 'FencedCode',
      parse(context, line) {
        if (!opensBlock(line)) return false
        const from = context.lineStart + line.pos
        const { depth } = context
        let source = line.text.slice(line.pos)
        let end = -1
        while (end < 0 && context.nextLine() && depthOf(line) >= depth) {
          end = line.text.indexOf('$$')
          source += `\n${line.text.slice(0, end < 0 ? undefined : end + 2)}`
        }
        if (end >= 0) context.nextLine()
        context.addElement(
          end < 0 ? context.elt('BlockMath', from, from + source.length) : mathElement(context, from, source),
        )
        return true
      },
      endLeaf: (_context, line, leaf) => opensBlock(line) && leaf.content.split('$$').length % 2 > 0,
    },
  ],
}

const yamlParser = StreamLanguage.define(yaml).parser
const FRONT_MATTER = /^(---|\+\+\+|;;;)\n(?:[\s\S]*?\n)??\1(?=[ \t]*(?:\n|$))/
/** Longer ones are read as Markdown. */
const LONGEST_FRONT_MATTER = 50_000

/** Without this its last line would make headings of the others. */
const frontMatter: MarkdownConfig = {
  defineNodes: [
    { name: 'FrontMatter', block: true },
    { name: 'FrontMatterMark', style: tags.processingInstruction },
  ],
  parseBlock: [
    {
      name: 'FrontMatter',
      before: 'BlockMath',
      parse(context, line) {
        if (context.lineStart > 0 || !/^(?:---|\+\+\+|;;;)$/.test(line.text)) return false
        const source = FRONT_MATTER.exec(readStart(context))?.[0]
        if (!source) return false
        while (context.lineStart < source.length && context.nextLine());
        const mark = (at: number) => context.elt('FrontMatterMark', at, at + 3)
        const body = context.elt(yamlParser.parse(source.slice(3, -3)), 3)
        context.addElement(context.elt('FrontMatter', 0, source.length, [mark(0), body, mark(source.length - 3)]))
        return true
      },
    },
  ],
}

/** The start of the text that is parsed; the parser's types leave it out. */
const readStart = (context: BlockContext): string =>
  (context as BlockContext & { input: { read(from: number, to: number): string } }).input.read(0, LONGEST_FRONT_MATTER)

/** How many quotes and list items the line continues; the parser's types leave that out, too. */
const depthOf = (line: Line): number => (line as Line & { depth: number }).depth

function codeParser(info: string) {
  const language = LanguageDescription.matchLanguageName(languages, info.split(/\s/)[0] ?? '', true)
  return language && (language.support?.language.parser ?? ParseContext.getSkippingParser(language.load()))
}

export const markdownMath = new Language(
  defineLanguageFacet(),
  parser.configure([
    GFM,
    math,
    frontMatter,
    parseCode({ codeParser }),
    // Enter keeps the indentation of the line, whatever it is part of.
    { props: [indentNodeProp.add({ Document: () => null })] },
  ]),
  [],
  'markdown-math',
)

/** The names by which the style sheets know the parts of the text. */
export const classHighlighter = tagHighlighter([
  { tag: tags.heading, class: 'cm-header' },
  { tag: tags.strong, class: 'cm-strong' },
  { tag: tags.emphasis, class: 'cm-em' },
  { tag: tags.strikethrough, class: 'cm-strikethrough' },
  { tag: tags.quote, class: 'cm-quote' },
  { tag: tags.link, class: 'cm-link' },
  { tag: tags.url, class: 'cm-url' },
  { tag: tags.monospace, class: 'cm-code' },
  { tag: [tags.processingInstruction, tags.contentSeparator, tags.labelName], class: 'cm-formatting' },
  { tag: mathMarkTag, class: 'cm-formatting cm-formatting-math' },
  { tag: mathTag, class: 'cm-math' },
  { tag: blockMathTag, class: 'cm-math cm-math-block' },
  { tag: tags.comment, class: 'cm-comment' },
  { tag: [tags.keyword, tags.operatorKeyword, tags.modifier], class: 'cm-keyword' },
  { tag: [tags.string, tags.special(tags.string), tags.regexp, tags.character], class: 'cm-string' },
  { tag: [tags.number, tags.bool, tags.null, tags.atom, tags.escape], class: 'cm-atom' },
  { tag: [tags.definition(tags.variableName), tags.function(tags.variableName)], class: 'cm-def' },
  { tag: [tags.typeName, tags.className, tags.namespace], class: 'cm-type' },
  { tag: [tags.tagName, tags.angleBracket], class: 'cm-tag' },
  { tag: [tags.attributeName, tags.propertyName], class: 'cm-attribute' },
  { tag: tags.meta, class: 'cm-meta' },
])
