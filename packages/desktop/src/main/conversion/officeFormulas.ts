/**
 * Formulas as word processors read them. Word is generous with what pandoc writes; others draw a question mark for each
 * operand that a sign lacks ("≈ 5"), and only the first letter of "lim", and leave out a row whose first cell is empty.
 */

/** Signs between two operands, as XML has them. */
const BETWEEN = '(?:[=≤≥≠≈∼~≃≡≅≪≫∝→←↔⇒⇐⇔↦⟶⟹⟺∈∉∋⊂⊆⊃⊇∪∩∧∨×⋅·÷∗*∘⊕⊗∖/∣∥⊥]|:=|&lt;|&gt;)'
/** They need only what follows them. */
const BEFORE = '[+\\-−±∓]'

/** A text that nobody sees. The import takes it out again. */
const textRun = (text: string): string => `<m:r><m:rPr><m:nor /><m:sty m:val="p" /></m:rPr><m:t>${text}</m:t>`
const OPERAND = `${textRun('\u200B')}</m:r>`
const RUN_START = '<m:r>(?:<m:rPr>(?:(?!</m:rPr>)[\\s\\S]){0,200}</m:rPr>)?<m:t(?: [^<>]*)?>'
const PARTS = 'm:(?:oMath|e|num|den|sub|sup|lim)'
const NO_LEFT = new RegExp(`(<${PARTS}>)(?=${RUN_START}\\s*${BETWEEN}\\s*<)`, 'g')
const NO_RIGHT = new RegExp(`(${RUN_START}\\s*(?:${BETWEEN}|${BEFORE})\\s*</m:t></m:r>)(?=</${PARTS}>)`, 'g')
/** Signs and words that would act in other programs. */
const ACTING = /<m:r>(?:<m:rPr>(?:<m:sty [^<>]*>)?<\/m:rPr>)?<m:t>(\||sup)<\/m:t>/g

export const finishWordFormulas = (xml: string): string =>
  xml
    .replace(/<m:oMath>(?:(?!<\/m:oMath>)[\s\S])*[()[\]]<\/m:t>(?:(?!<\/m:oMath>)[\s\S])*<\/m:oMath>/g, holdBrackets)
    .replace(/<m:oMath>(?:(?!<\/m:oMath>)[\s\S])*<m:m>(?:(?!<\/m:oMath>)[\s\S])*<\/m:oMath>/g, fillWordRows)
    // The signs around a formula are read in this order only.
    .replace(/(<m:endChr [^<>]*>)(<m:sepChr [^<>]*>)/g, '$2$1')
    .replace(/<m:chr m:val="‾"/g, '<m:chr m:val="\u0305"')
    .replace(/<m:t>\\<\/m:t>/g, '<m:t>∖</m:t>')
    .replace(ACTING, (_, text) => textRun(text))
    .replace(/<m:e(?: \/>|><\/m:e>)/g, `<m:e>${OPERAND}</m:e>`)
    .replace(NO_LEFT, `$1${OPERAND}`)
    .replace(NO_RIGHT, `$1${OPERAND}`)

const PAIRS: Readonly<Record<string, string>> = { '(': ')', '[': ']', '{': '}', '⟨': '⟩', '⌊': '⌋', '⌈': '⌉' }

/** An interval such as "[0, 1)" is a text: others read a bracket up to the one that ends it. */
function holdBrackets(formula: string): string {
  const brackets = /<m:r>(?:<m:rPr>(?:<m:sty [^<>]*>)?<\/m:rPr>)?<m:t>([()[\]])<\/m:t>/g
  const open: Array<{ index: number; sign: string }> = []
  const alone = new Set<number>()
  for (const { index, 1: sign = '' } of formula.matchAll(brackets)) {
    const last = open.at(-1)
    if (PAIRS[sign]) open.push({ index, sign })
    else if (last && PAIRS[last.sign] === sign) open.pop()
    else alone.add(index)
  }
  for (const { index } of open) alone.add(index)
  return formula.replace(brackets, (run, sign: string, index: number) => (alone.has(index) ? textRun(sign) : run))
}

function fillWordRows(formula: string): string {
  const root = read(formula)
  fillRows(root, 'm:mr', 'm:e')
  return write(root)
}

interface Part {
  name: string
  tag: string
  text: string
  parts: Part[]
}

const make = (name: string, parts: Part[] = [], attributes = ''): Part => ({
  name,
  tag: `<${name}${attributes}>`,
  text: '',
  parts,
})

function read(xml: string): Part {
  const root = make('')
  const open = [root]
  for (const [, close, name = '', attributes = '', empty, text = ''] of xml.matchAll(
    /<(\/?)([\w:]+)((?:\s[^<>]*?)?)(\/?)>([^<]*)/g,
  )) {
    if (close) {
      if (open.length > 1) open.pop()
      continue
    }
    const part = make(name, [], attributes.trimEnd())
    open.at(-1)?.parts.push(part)
    if (empty) continue
    part.text = text
    open.push(part)
  }
  return root
}

const write = ({ name, tag, text, parts }: Part): string => {
  const content = text + parts.map(write).join('')
  if (!name) return content
  return content ? `${tag}${content}</${name}>` : tag.replace(/>$/, ' />')
}

/** Otherwise, cells move into the rows above them. */
function fillRows({ parts }: Part, row: string, cell: string): void {
  const rows = parts.filter(({ name }) => name === row)
  const columns = Math.max(0, ...rows.map((row) => row.parts.length))
  for (const row of rows) while (row.parts.length < columns) row.parts.push(make(cell))
  for (const part of parts) fillRows(part, row, cell)
}

/** Signs above a letter that stand by themselves: the others are drawn beside it. */
const ACCENTS: Readonly<Record<string, string>> = {
  '\u0302': '^',
  '\u0303': '~',
  '\u0307': '˙',
  '\u0308': '¨',
  '\u0301': '´',
  '\u0300': '`',
  '\u030C': 'ˇ',
  '\u0306': '˘',
  '‾': '¯',
  '¯': '¯',
  '⃗': '⃗',
  '⏞': '⏞',
  '⏟': '⏟',
}

const SIGN = new RegExp(`^\\s*${BETWEEN}\\s*$`)
const OPEN_SIGN = new RegExp(`^\\s*(?:${BETWEEN}|${BEFORE})\\s*$`)
const isSign = (part: Part | undefined, signs = SIGN): boolean =>
  part?.name === 'mo' && !/\s(?:form|accent)=/.test(part.tag) && signs.test(part.text)
const isFence = (part: Part | undefined, form = ''): boolean => part?.tag.includes(`form="${form}`) ?? false

const rename = (part: Part, name: string): Part => Object.assign(part, { name, tag: `<${name}>` })

function finishSign(sign: Part): void {
  if (/\sform=/.test(sign.tag)) {
    sign.tag = sign.tag.replace('<mo', '<mo fence="true"')
    sign.text = sign.text.replace('∣', '|')
  } else if (sign.tag.includes('accent=')) {
    const accent = ACCENTS[sign.text]
    // Some would act as signs.
    if (accent) Object.assign(rename(sign, 'mtext'), { text: accent })
  } else if (sign.text === '\\') sign.text = '∖'
  // Of a sign, only the first letter is read, and these would act.
  else if (/^(?:sup|\|)$/.test(sign.text)) rename(sign, 'mtext')
  else if (/^[^&]./u.test(sign.text)) rename(sign, 'mi')
}

const BAR = /^[|∥‖]$/
const EMPTY_FENCE = ' fence="true" stretchy="true" form='

/** Each fence has another one, or is a text within the line. */
function pairFences({ parts }: Part): void {
  const open: Part[] = []
  const alone: Part[] = []
  const grows = (part: Part) => part.tag.includes('stretchy="true"')
  for (const part of parts.filter((part) => isFence(part))) {
    const isBar = BAR.test(part.text)
    const partner = open.findLastIndex((other) =>
      isBar || !grows(part) ? (PAIRS[other.text] ?? other.text) === part.text : grows(other) && !BAR.test(other.text),
    )
    // A bar looks the same on both sides.
    const ends = isBar ? partner >= 0 : isFence(part, 'postfix')
    if (isBar) part.tag = part.tag.replace(/form="\w+"/, `form="${ends ? 'post' : 'pre'}fix"`)
    if (!ends) open.push(part)
    else if (partner < 0) alone.push(part)
    else alone.push(...open.splice(partner).slice(1))
  }
  alone.push(...open)
  const [only] = alone
  if (only && alone.length === 1 && grows(only) && only === parts.at(-1)) {
    only.tag = only.tag.replace('"prefix"', '"postfix"')
    parts.unshift(make('mo', [], `${EMPTY_FENCE}"prefix"`))
  } else if (only && alone.length === 1 && grows(only) && only === parts[0])
    parts.push(make('mo', [], `${EMPTY_FENCE}"postfix"`))
  else for (const part of alone) rename(part, 'mtext')
}

/** Each sign has something on both sides. */
function complete(row: Part): void {
  const parts: Part[] = []
  for (const part of row.parts) {
    const before = parts.at(-1)
    const isAlone = isSign(part) && (!before || isSign(before) || isFence(before, 'prefix'))
    if (isAlone || (isFence(part, 'postfix') && isSign(before, OPEN_SIGN))) parts.push(make('mrow'))
    parts.push(part)
  }
  if (isSign(parts.at(-1), OPEN_SIGN)) parts.push(make('mrow'))
  row.parts = parts
}

const ROWS = ['mrow', 'mtd', 'mstyle']
const SCRIPTS = ['msub', 'msup', 'msubsup', 'munder', 'mover', 'munderover']

function finish(part: Part): void {
  part.parts.forEach(finish)
  if (part.name === 'mo') finishSign(part)
  if (ROWS.includes(part.name)) {
    pairFences(part)
    complete(part)
  }
  if (SCRIPTS.includes(part.name))
    part.parts = part.parts.map((script, at) => {
      if (at === 0 && isFence(script)) return rename(script, 'mtext')
      // Two signs above each other need a box around the first.
      if (at === 0 && SCRIPTS.includes(script.name)) return make('mrow', [script])
      if (!isSign(script, OPEN_SIGN)) return script
      if (at === 0) return rename(script, 'mi')
      const row = make('mrow', [script])
      complete(row)
      return row
    })
}

/** About as many letters as it is wide. */
function widthOf({ name, text, parts }: Part): number {
  const widths = parts.map(widthOf)
  const sum = widths.reduce((all, width) => all + width, 0)
  if (name === 'mo') return [...text].length + (SIGN.test(text) || /^[+−]$/.test(text) ? 1 : 0)
  if (name === 'mfrac') return Math.max(...widths)
  if (name === 'mtable') {
    const columns: number[] = []
    for (const { parts: cells } of parts)
      for (const [at, cell] of cells.entries()) columns[at] = Math.max(columns[at] ?? 0, widthOf(cell) + 2)
    return columns.reduce((all, width) => all + width, 0)
  }
  if (SCRIPTS.includes(name)) {
    const [base = 0, ...scripts] = widths
    return name.startsWith('ms') ? base + 0.6 * Math.max(...scripts) : Math.max(base, ...scripts)
  }
  return sum + [...text].length
}

/** Letters of a line, and the size of one. */
const ROOM = 66
const POINTS = 12

export function finishOpenFormula(xml: string): string {
  const root = read(xml)
  const formula = root.parts.find(({ name }) => name === 'math')
  if (formula) formula.parts = [make('mrow', formula.parts)]
  fillRows(root, 'mtr', 'mtd')
  finish(root)
  const width = widthOf(root)
  // There, a formula is a box that has no lines.
  if (formula && width > ROOM) {
    const size = ((POINTS * ROOM) / width).toFixed(1)
    formula.parts = [make('mstyle', formula.parts, ` mathsize="${size}pt"`)]
  }
  const [head = ''] = /^\s*<\?xml[^>]*>/.exec(xml) ?? []
  return head + write(root)
}
