import type { Tokens } from 'marked'

/**
 * The block tokens that the engine relies on: the lexer's own with what the engine adds to them, and the
 * kinds that only the engine knows. Every token carries `raw`, the source that it covers.
 */
export type BlockToken =
  | Tokens.Space
  | Tokens.Hr
  | Tokens.HTML
  | Tokens.Def
  | Tokens.Table
  | Tokens.Paragraph
  | Tokens.Text
  | Tokens.Checkbox
  | ICodeToken
  | IHeadingToken
  | IBlockquoteToken
  | IListToken
  | IListItemToken
  | IFootnoteToken
  | IMathBlockToken
  | IFrontMatterToken

export interface ICodeToken extends Omit<Tokens.Code, 'codeBlockStyle'> {
  /** The whole info string; empty for indented code. */
  lang?: string
  codeBlockStyle?: 'indented' | 'fenced'
}

export interface IHeadingToken extends Tokens.Heading {
  headingStyle?: 'atx' | 'setext'
  /** The underline of a setext heading. */
  marker?: string
}

interface IBlockquoteToken extends Omit<Tokens.Blockquote, 'tokens'> {
  tokens: BlockToken[]
}

export type ListType = 'order' | 'bullet' | 'task'

export interface IListToken extends Omit<Tokens.List, 'items'> {
  listType?: ListType
  items: IListItemToken[]
}

export interface IListItemToken extends Omit<Tokens.ListItem, 'tokens'> {
  listItemType?: ListType
  /** "-", "+" or "*"; "." or ")" in an ordered list. */
  bulletMarkerOrDelimiter?: string
  tokens: BlockToken[]
}

interface IFootnoteToken {
  type: 'footnote'
  raw: string
  identifier: string
  tokens: BlockToken[]
}

/** What holds blocks itself, and not in items. */
export type HolderToken = Exclude<Extract<BlockToken, { tokens: BlockToken[] }>, IListItemToken>
const HOLDERS: Readonly<Record<HolderToken['type'], true>> = { blockquote: true, footnote: true }
export const isHolder = (token: BlockToken): token is HolderToken => Object.hasOwn(HOLDERS, token.type)

export interface IMathBlockToken {
  type: 'multiplemath'
  raw: string
  text: string
  displayMode: boolean
  /** Empty between dollar lines, "gitlab" in a "math" fence. */
  mathStyle: '' | 'gitlab'
  /** See `IMathBlockState`. */
  opening?: string
  closing?: string
}

export interface IFrontMatterToken {
  type: 'frontmatter'
  raw: string
  text: string
  style: '-' | '+' | ';' | '{'
  lang: 'yaml' | 'toml' | 'json'
}
