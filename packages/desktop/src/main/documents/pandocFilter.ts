/*
 * Builds the Lua filter that pandoc runs over a document on its way to another format, and marks
 * the Markdown for it beforehand. `pandocFilter` writes the data of one export as Lua locals and
 * puts the fixed script `FILTER` behind them. `markSharedNotes` works on the text before pandoc
 * reads it, and the script looks for the signs that it leaves. Pictures that a format does not
 * show can take two runs: one without `redrawn`, which saves them to `toRedraw` and yields an
 * empty document, and one with the drawn pictures, which yields the real one.
 */
import type { DrawnPicture, ExportRequest } from '../../common/records'

/** In pandoc's language, whatever it holds. */
export const quote = (data: string | Buffer): string =>
  `"${[...Buffer.from(data)].map((byte) => `\\x${byte.toString(16).padStart(2, '0')}`).join('')}"`

/** Pandoc takes long for long addresses, but not for what they stand for. */
const tableOf = (pictures: ReadonlyArray<readonly [key: string, picture: DrawnPicture]>): string => {
  // `depth` falls back to 0 because `drawFormula` calculates with it and would fail on `nil`.
  // `width` may be missing, since `redraw` only copies it into an attribute, where `nil` means
  // that none is set.
  const entries = pictures.map(([key, { address, width, depth = 0 }]) => {
    // Only a PNG in base64 is unpacked here. Any other address, such as one of an SVG, stays text
    // and becomes the address of the image, which the script then loads like that of any other
    // picture.
    const [, png] = /^data:image\/png;base64,(.*)/.exec(address) ?? []
    // With `data`, `redraw` puts the bytes straight into pandoc's media bag, under a name made
    // from their hash, and notes that name in the entry as `src`. A picture that occurs twice is
    // therefore stored at its first use and only named at the second.
    const picture = png ? `data = ${quote(Buffer.from(png, 'base64'))}` : `src = ${quote(address)}`
    // Strings go through `quote`, so no quotation mark, backslash or line break of a document can
    // end a Lua string early; a width of 120 arrives as the text `120px`. On a sheet, `fit` makes
    // 1.25in of that, 120 / 96, and of 800px at most 6.00in, as the text is 576 pixels wide.
    // `depth` stays a number: for a formula within a line, 4 pixels become 6 half points, 4 * 1.5
    // rounded.
    return `  [${quote(key)}] = { ${picture}, width = ${width ? quote(`${width}px`) : 'nil'}, depth = ${depth} },\n`
  })
  // No pictures give an empty table, not `nil`. The script looks into `DIAGRAMS` at each code
  // block, which `nil` would not bear, and an empty `REDRAWN` still says that this is the second
  // run, in which nothing is saved or waited for.
  return `{\n${entries.join('')}}`
}

/** For a format that only names its pictures: where those are put that are no files, and what it calls that folder. */
export interface PictureFolder {
  /**
   * Must exist before pandoc starts: `save` opens files in it with `io.open`, which makes no
   * folders, and a failure there ends the whole run.
   */
  path: string
  /**
   * Stands before the file's name in the document: with `notes_files`, an image gets the address
   * `notes_files/`, twelve hex digits and the extension, if its type has one. The digits are the
   * beginning of the data's SHA-1, so the same picture in two places is one file. `path` and
   * `name` must mean the same folder, or the addresses lead nowhere.
   */
  name: string
  /** The file goes to another folder than the document's, and needs copies of its pictures. */
  isElsewhere: boolean
}

/**
 * Pandoc gives each reference a note of its own. Where several lead to the same one, a number between two signs at its
 * start tells so.
 */
export function markSharedNotes(markdown: string): string {
  // A map keeps the order in which labels were first met. The number of a shared note is thus its
  // place among the shared ones, and the same text gives the same numbers each time.
  const counts = new Map<string, number>()
  // The look-ahead leaves out definitions, which have a colon behind the bracket. In `a[^x] b[^x]
  // c[^y]`, `x` is counted twice and `y` once, so only `x` is shared and gets the number 0. The
  // text is not parsed, so what looks like a reference within code counts as well; `takeNoteMarks`
  // later clears the signs that this may leave behind.
  for (const [, label = ''] of markdown.matchAll(/\[\^([^\]\s]+)\](?!:)/g))
    counts.set(label, (counts.get(label) ?? 0) + 1)
  // Keeps the labels with two or more references; the empty array makes `flatMap` drop the others.
  const shared = [...counts].flatMap(([label, count]) => (count > 1 ? label : []))
  // Most of all a plain document should pass untouched: without a shared note, the very same text
  // comes back and no sign gets into it.
  if (shared.length === 0) return markdown
  // Finds the definitions: at most three blanks before them, since four would make code in
  // Markdown, and the text on the same line. It must begin with a letter or a digit, because signs
  // in front of `#`, `>` or `-` would turn a heading, a quote or a list into plain text. A note
  // that begins otherwise gets no mark, and in Word each reference to it keeps a note of its own.
  return markdown.replace(/^ {0,3}\[\^([^\]\s]+)\]:[ \t]+(?=[\p{L}\p{N}])/gmu, (start, label) => {
    // Below 0 for a label with a single reference or none at all; such a definition stays as it
    // is.
    const number = shared.indexOf(label)
    // With the number 0, `[^x]: Text` becomes `[^x]: `, U+FDD0, `0`, U+FDD1, a blank and `Text`.
    // Unicode keeps these two code points free of characters, so ordinary text does not hold them.
    // The blank makes the mark a word of its own, which `Note` compares as a whole. `NOTE_MARK` in
    // the script has to name the same signs.
    return number < 0 ? start : `${start}\uFDD0${number}\uFDD1 `
  })
}

/**
 * What one run of the script needs. The keys of `redrawn` must be the very names of the files that
 * the run before has saved in `toRedraw`, because the second run works out each name again from
 * the same data and looks it up. `title` serves a book that has none of its own; the other formats
 * do not use it.
 */
export interface FilterOptions extends Pick<ExportRequest, 'diagrams' | 'title'> {
  /**
   * Left out when pictures go into the exported file itself: the script then fits them on the
   * sheet, or leaves it to pandoc to bring them along. With it, addresses of the web stay as they
   * are except for LaTeX, for which such pictures are saved here.
   */
  folder?: PictureFolder
  /**
   * To be set for `docx` when the text went through `markSharedNotes`: only then are leftover
   * signs cleared at the end. Text for other formats must not be marked at all, since nothing
   * takes the signs out there and they would show in the result.
   */
  sharesNotes?: boolean
  /** Where pictures are put that the format does not show. */
  toRedraw: string
  /** By their files in that folder. Without them, a document that has such pictures comes out empty. */
  redrawn?: ReadonlyMap<string, DrawnPicture>
}

/**
 * What pandoc's reader leaves out: numbers stay numbers in nested lists, what the editor writes as HTML within a line
 * keeps its look in formats that know no HTML, and so do tables in HTML; code and formulas in cells show no backslash
 * that only keeps a bar from ending the cell, columns are as wide as their words need, pictures have the size that they
 * have in the window and fit on the sheet, and diagrams come as the pictures that were drawn of them.
 */
export function pandocFilter({
  diagrams = [],
  title,
  folder,
  toRedraw,
  redrawn,
  sharesNotes = false,
}: FilterOptions): string {
  // Lua writes `true` and `false` as JavaScript does, so the flag needs no quoting. `nil` makes
  // each test for `FOLDER` fail, and no picture is saved beside the document.
  const pictures = folder
    ? `{ path = ${quote(folder.path)}, name = ${quote(folder.name)}, isElsewhere = ${folder.isElsewhere} }`
    : 'nil'
  // `CodeBlock` builds the same key from the first class of a block, a line break and its trimmed
  // text, so the two must stay alike. A diagram of the type `mermaid` with the source `graph TD`
  // and a line break at its end is found under `mermaid`, a line break and `graph TD`. A block
  // that finds no entry is exported as code, and equal diagrams share one entry.
  const drawn = diagrams.map((diagram) => [`${diagram.type}\n${diagram.source.trim()}`, diagram] as const)
  // The locals must come before `FILTER`: everything is one Lua chunk, and a function sees only
  // those locals that are declared above it. `REDRAWN` tells the runs apart. As `nil`, it lets the
  // script save what needs drawing and hand back an empty document if there was something. As a
  // table, even one that lacks a picture, it lets the document through, with pictures not found in
  // it left as they were. A new value needs a line here and its name in the script.
  return [
    `local DIAGRAMS = ${tableOf(drawn)}`,
    `local TO_REDRAW = ${quote(toRedraw)}`,
    `local REDRAWN = ${redrawn ? tableOf([...redrawn]) : 'nil'}`,
    `local FOLDER = ${pictures}`,
    `local TITLE = ${quote(title)}`,
    `local HAS_SHARED_NOTES = ${sharesNotes}`,
    FILTER,
  ].join('\n')
}

/**
 * JavaScript reads this text before Lua does, so a backslash for Lua is written twice, and one
 * that shall reach the file four times: `\\\\page` is `\\page` in Lua and `\page` in RTF. Pandoc
 * calls the functions named after elements by kind, inlines before blocks and `Pandoc` last, so
 * `isWaiting` is settled when `Pandoc` reads it. An element made in a later step is not visited
 * again by an earlier one; `CodeBlock` and `Inlines` therefore call `Image` themselves, and
 * `Blocks` calls `Table`.
 */
const FILTER = `
local HAS_SHEETS = FORMAT == 'docx' or FORMAT == 'odt' or FORMAT == 'rtf'
local KNOWS_HTML = FORMAT == 'epub3' or FORMAT == 'mediawiki'
-- Of a sheet's text, in pixels and in letters.
local ROOM = { width = 576, height = 768, letters = 68 }

local function enclose(content, format, before, after)
  table.insert(content, 1, pandoc.RawInline(format, before))
  table.insert(content, pandoc.RawInline(format, after))
  return content
end

-- Word processors know such words by their style.
local function mark(content)
  if FORMAT == 'rtf' then enclose(content, 'rtf', '{\\\\highlight3 ', '}') end
  if FORMAT == 'odt' then enclose(content, 'opendocument', '<text:span text:style-name="Marked">', '</text:span>') end
  return pandoc.Span(content, pandoc.Attr('', { 'mark' }, FORMAT == 'docx' and { ['custom-style'] = 'Marked' } or {}))
end

local FORMATS = {
  u = pandoc.Underline,
  sub = pandoc.Subscript,
  sup = pandoc.Superscript,
  mark = mark,
  b = pandoc.Strong,
  strong = pandoc.Strong,
  i = pandoc.Emph,
  em = pandoc.Emph,
  del = pandoc.Strikeout,
  s = pandoc.Strikeout
}

-- The others know no keys, or HTML.
if FORMAT == 'docx' then
  function FORMATS.kbd(content)
    return pandoc.Span(content, pandoc.Attr('', {}, { ['custom-style'] = 'HTML Keyboard' }))
  end
end

-- Width and height, where the file begins with them.
local function sizeOf(data)
  if data:sub(2, 4) == 'PNG' and #data >= 24 then return string.unpack('>I4I4', data, 17) end
  if data:sub(1, 4) == 'GIF8' and #data >= 10 then return string.unpack('<I2I2', data, 7) end
  if data:sub(1, 2) ~= '\\xff\\xd8' then return nil end
  local at = 3
  while at + 8 <= #data do
    local kind, length = string.unpack('>I2I2', data, at)
    if kind >= 0xffc0 and kind <= 0xffcf and kind ~= 0xffc4 and kind ~= 0xffc8 and kind ~= 0xffcc then
      local height, width = string.unpack('>I2I2', data, at + 5)
      return width, height
    end
    at = at + 2 + length
  end
end

-- What pictures begin with. Of a stranger's document, an image could lead to any file of this machine, which would go
-- along unseen to whoever gets the export.
local BEGINNINGS = {
  '^\\x89PNG', '^\\xff\\xd8', '^GIF8', '^RIFF....WEBP', '^....ftyp[ahm][vei]', '^BM........', '^\\0\\0\\1\\0',
  '^II%*\\0', '^MM\\0%*', '^\\xd7\\xcd\\xc6\\x9a', '^\\1\\0\\0\\0' .. ('.'):rep(36) .. ' EMF'
}
local function isPicture(data)
  for _, beginning in ipairs(BEGINNINGS) do
    if data:match(beginning) then return true end
  end
  return data:match('<svg[%s>]') or FORMAT == 'latex' and data:match('^%%PDF')
end

local function isOtherFile(address)
  local isThere, _, data = pcall(pandoc.mediabag.fetch, address)
  return isThere and data and not isPicture(data)
end

local function save(data, folder, name)
  local file = assert(io.open(folder .. '/' .. name, 'wb'))
  file:write(data)
  file:close()
end

local function nameOf(type, data)
  -- Not every picture has a type that pandoc knows.
  local extension = (type or ''):match('/(%a+)')
  return pandoc.utils.sha1(data):sub(1, 12) .. (extension and '.' .. extension or '')
end

-- Whatever reads the file knows PNG and JPEG. Few programs know more.
local function isShown(data)
  if KNOWS_HTML or data:match('^\\x89PNG') or data:match('^\\xff\\xd8') then return true end
  return data:match('^GIF8') and (FORMAT == 'docx' or FORMAT == 'odt')
end

-- Pandoc would fetch it once more, and takes long for long addresses.
local function hold(image, type, data)
  if image.src == '' or image.src:match('^data:') then image.src = nameOf(type, data) end
  pandoc.mediabag.insert(image.src, type, data)
end

local function redraw(image, drawn)
  image.src = drawn.src or ''
  if not drawn.src then hold(image, 'image/png', drawn.data) end
  drawn.src = image.src
  if not image.attributes.height then image.attributes.width = image.attributes.width or drawn.width end
end

local isWaiting = false

-- What the image shows, from what its address leads to.
local function load(image, type, data)
  local address = image.src
  local kind, text = address:match('^data:([^,]*),(.*)$')
  if text then
    type = kind:match('^[^;]+')
    -- Pandoc takes every text for base64.
    if not kind:match('base64$') then
      data = text:gsub('%%(%x%x)', function(code) return string.char(tonumber(code, 16)) end)
    end
  end
  hold(image, type, data)
  if isShown(data) then return type, data end
  local name = nameOf(type, data)
  if REDRAWN and REDRAWN[name] then
    redraw(image, REDRAWN[name])
    return pandoc.mediabag.fetch(image.src)
  end
  if not REDRAWN then
    save(data, TO_REDRAW, name)
    isWaiting = true
  elseif type == 'image/svg+xml' then
    io.stderr:write('Could not fetch resource ' .. address .. ': image is not whole\\n')
  end
  return type, data
end

-- As large as in the window, if the sheet has room for it.
local function fit(image, data)
  local given = image.attributes.width or ''
  local width, height = sizeOf(data)
  if image.attributes.height or given:match('%%') or not width or width == 0 or height == 0 then return end
  local shown = math.min(tonumber(given:match('^[%d.]+')) or width, ROOM.width, ROOM.height * width / height)
  image.attributes.width = string.format('%.2fin', shown / 96)
end

local function isScript(address)
  return address:gsub('[%c%s]', ''):lower():match('^%a*script:') ~= nil
end

local function toHex(text)
  return (text:gsub('.', function(char) return string.format('%02x', char:byte()) end))
end

function Link(link)
  if isScript(link.target) then return pandoc.Span(link.content) end
  if FORMAT ~= 'docx' or link.title == '' then return nil end
  -- Word shows the title, but pandoc leaves it out. Whoever finishes the file finds it here.
  local mark = '<w:bookmarkStart w:id="0" w:name="_title_' .. toHex(link.title) .. '"/>'
  table.insert(link.content, 1, pandoc.RawInline('openxml', mark))
  return link
end

local ACTIVE = { script = true, style = true, iframe = true, object = true, embed = true, base = true, meta = true, link = true }

local function readCodes(text)
  local function read(base)
    return function(code) return utf8.char(math.min(tonumber(code, base), 0x7f)) end
  end
  local names = { ['&colon;'] = ':', ['&tab;'] = '', ['&newline;'] = '' }
  return text:gsub('&#x0*(%x%x?%x?%x?);?', read(16)):gsub('&#0*(%d%d?%d?%d?);?', read(10)):gsub('&%a+;', names)
end

-- Some formats take tags as they are written. Those that do something lose that.
local function dropActive(raw)
  -- Images are read below.
  if raw.format ~= 'html' or raw.text:match('^<img%s') then return nil end
  if ACTIVE[raw.text:lower():match('^%s*<(%a+)')] then return {} end
  raw.text = raw.text:gsub('<(/?)(%a[%w:-]*)([^>]*)>', function(start, name, rest)
    if ACTIVE[name:lower()] then return '' end
    local attributes = readCodes(rest:lower())
    local acts = attributes:match('[%s/"\\']on%a+%s*=') or attributes:gsub('[%c%s]', ''):match('["\\'=]%a*script:')
    return acts and '<' .. start .. name .. (rest:match('/$') or '') .. '>' or nil
  end)
  return raw
end
RawBlock, RawInline = dropActive, dropActive

local function dropHandlers(element)
  local handlers = {}
  for name in pairs(element.attributes) do
    if name:lower():match('^on') then table.insert(handlers, name) end
  end
  for _, name in ipairs(handlers) do element.attributes[name] = nil end
  return element
end

function Image(image)
  local address = image.src
  local isFile = not address:match('^data:')
  -- Most formats that name their pictures can name those of the web.
  if isFile and FOLDER and FORMAT ~= 'latex' and address:match('^%a[%w+.-]+:') then return image end
  local isThere, type, data = pcall(pandoc.mediabag.fetch, address)
  if not isThere or not data then return image end
  if isFile and not isPicture(data) then
    io.stderr:write('Could not fetch resource ' .. address .. ': image is not one\\n')
    return pandoc.Span(image.caption)
  end
  -- Books find their files by themselves.
  if isFile and not HAS_SHEETS and not FOLDER then
    if type then hold(image, type, data) end
    return image
  end
  type, data = load(image, type, data)
  if HAS_SHEETS then
    fit(image, data)
  elseif FOLDER and (FOLDER.isElsewhere or image.src ~= address or address:match('^https?:')) then
    local name = nameOf(type, data)
    save(data, FOLDER.path, name)
    image.src = FOLDER.name .. '/' .. name
  end
  return image
end

local NOTE_MARK = '\\u{FDD0}(%d+)\\u{FDD1}'
local notes, sharedNotes = 0, {}

-- The later references to a note name the number of the first.
function Note(note)
  if FORMAT ~= 'docx' then return nil end
  local first = note.content[1]
  local start = first and first.content and first.content[1]
  local key = start and start.t == 'Str' and start.text:match('^' .. NOTE_MARK .. '$')
  local known = key and sharedNotes[key]
  if known then
    local function run(content)
      return '<w:r><w:rPr><w:rStyle w:val="FootnoteReference"/></w:rPr>' .. content .. '</w:r>'
    end
    local function field(kind) return run('<w:fldChar w:fldCharType="' .. kind .. '"/>') end
    local question = '<w:instrText xml:space="preserve"> NOTEREF _note_' .. key .. ' \\\\f \\\\h </w:instrText>'
    local answer = run('<w:t>' .. known .. '</w:t>')
    return pandoc.RawInline('openxml', field('begin') .. run(question) .. field('separate') .. answer .. field('end'))
  end
  notes = notes + 1
  if not key then return nil end
  sharedNotes[key] = notes
  local id = 800000 + notes
  return {
    pandoc.RawInline('openxml', '<w:bookmarkStart w:id="' .. id .. '" w:name="_note_' .. key .. '"/>'),
    note,
    pandoc.RawInline('openxml', '<w:bookmarkEnd w:id="' .. id .. '"/>')
  }
end

-- Also where what looked like a note was none.
local function takeNoteMarks(blocks)
  local function clean(inline)
    inline.text = inline.text:gsub(NOTE_MARK .. ' ?', '')
    return inline
  end
  return pandoc.walk_block(pandoc.Div(blocks), {
    Code = clean,
    CodeBlock = clean,
    Inlines = function(inlines)
      local done = pandoc.List()
      for at, inline in ipairs(inlines) do
        local before = inlines[at - 1]
        local isMark = inline.t == 'Str' and inline.text:match('^' .. NOTE_MARK .. '$')
        local isBehind = inline.t == 'Space' and before and before.t == 'Str' and before.text:match('^' .. NOTE_MARK .. '$')
        if not isMark and not isBehind then done:insert(inline) end
      end
      return done
    end
  }).content
end

-- Word has no place for the language of code. A hidden bookmark tells it when the document is read back.
local codes = 0
local function nameLanguage(code)
  if FORMAT ~= 'docx' then return code end
  codes = codes + 1
  local language = toHex((code.classes[1] or ''):sub(1, 12))
  local id = 900000 + codes
  local start = '<w:bookmarkStart w:id="%d" w:name="_code_%d_%s"/><w:bookmarkEnd w:id="%d"/>'
  return { pandoc.RawBlock('openxml', start:format(id, codes, language, id)), code }
end

function CodeBlock(code)
  local source = code.text:match('^%s*(.-)%s*$')
  local diagram = DIAGRAMS[(code.classes[1] or '') .. '\\n' .. source]
  if not diagram then return nameLanguage(code) end
  local image = pandoc.Image({}, '')
  redraw(image, diagram)
  return pandoc.Para({ Image(image) })
end

function OrderedList(list)
  if list.style == 'DefaultStyle' then list.style = 'Decimal' end
  -- In OpenDocument, a list within another would look like whatever came before it, code for instance.
  return FORMAT == 'odt' and pandoc.Div({ list }) or list
end

function Span(span)
  return span.classes[1] == 'mark' and mark(span.content) or nil
end

local PAGE_BREAKS = {
  docx = { 'openxml', '<w:p><w:r><w:br w:type="page"/></w:r></w:p>' },
  odt = { 'opendocument', '<text:p text:style-name="PageBreak"/>' },
  rtf = { 'rtf', '\\\\page' },
  latex = { 'latex', '\\\\newpage' }
}

function Div(div)
  local format = PAGE_BREAKS[FORMAT]
  local edge = (div.attributes.style or ''):gsub('page%-break', 'break'):match('break%-(%a+):%s*%a+')
  local isBreak = edge and not div.attributes.style:match('avoid') and not div.attributes.style:match('auto')
  if not format or not isBreak or edge == 'inside' then return nil end
  local at = edge == 'before' and 1 or #div.content + 1
  table.insert(div.content, at, pandoc.RawBlock(format[1], format[2]))
  return div.content
end

local function readBars(inline)
  inline.text = inline.text:gsub('(\\\\+)|', function(escape) return escape:sub(1, #escape // 2) .. '|' end)
  return inline
end

local function eachCell(cells, visit)
  local columns = #cells.colspecs
  local function visitRows(rows)
    for _, row in ipairs(rows) do
      local inRow = row.cells
      -- A cell over several columns tells nothing about one of them.
      if #inRow == columns then
        for column, cell in ipairs(inRow) do visit(cell, column) end
      end
    end
  end
  visitRows(cells.head.rows)
  for _, body in ipairs(cells.bodies) do visitRows(body.body) end
end

local pixelsOf = function(image) return (tonumber((image.attributes.width or ''):match('^([%d.]+)in$')) or 0) * 96 end

-- In letters: the whole text of a cell, what of it should not be broken, and its longest word.
local function measure(content, hasImages)
  local text = pandoc.utils.stringify(content)
  local whole, unbroken = utf8.len(text) or #text, 1
  for word in text:gmatch('%S+') do unbroken = math.max(unbroken, utf8.len(word) or #word) end
  if hasImages then
    pandoc.walk_block(content, { Image = function(image)
      local letters = pixelsOf(image) * ROOM.letters / ROOM.width
      whole, unbroken = whole + letters, math.max(unbroken, letters)
    end })
  end
  -- A short text stays on one line.
  return whole, math.min(whole <= 12 and whole or unbroken, ROOM.letters / 4), math.min(unbroken, ROOM.letters / 4)
end

-- Letters of a sheet's text are this large.
local POINTS = 12

local function makeSmall(cell, points)
  if FORMAT == 'rtf' then
    for _, block in ipairs(cell.contents) do
      if block.t == 'Plain' or block.t == 'Para' then
        table.insert(block.content, 1, pandoc.RawInline('rtf', '\\\\fs' .. points * 2 .. ' '))
      end
    end
  else
    for at, block in ipairs(cell.contents) do
      -- In Word, the others have a style of their own.
      if block.t == 'Plain' then cell.contents[at] = pandoc.Para(block.content) end
    end
    cell.contents = { pandoc.Div(cell.contents, pandoc.Attr('', {}, { ['custom-style'] = 'Table' .. points .. 'pt' })) }
  end
end

-- As a browser does it: each column has room for its words, and what is left goes to those with long texts.
local function setWidths(cells, hasImages)
  local columns, all, least = {}, 0, 0
  for column = 1, #cells.colspecs do columns[column] = { whole = 1, unbroken = 1, word = 1 } end
  eachCell(cells, function(cell, index)
    local column = columns[index]
    local whole, unbroken, word = measure(pandoc.Div(cell.contents), hasImages)
    column.whole, column.unbroken = math.max(column.whole, whole), math.max(column.unbroken, unbroken)
    column.word = math.max(column.word, word)
  end)
  for _, column in ipairs(columns) do
    all, least = all + column.whole + 2, least + column.unbroken + 2
  end
  if all <= ROOM.letters then
    for _, column in ipairs(cells.colspecs) do column[2] = nil end
    return
  end
  if least > ROOM.letters then
    least = 0
    for _, column in ipairs(columns) do
      column.unbroken = column.word
      least = least + column.word + 2
    end
  end
  -- Many columns have room for their words only when these are smaller.
  local isSmall = least > ROOM.letters
  if isSmall and HAS_SHEETS then
    local points = math.max(math.floor(POINTS * ROOM.letters / least), 6)
    eachCell(cells, function(cell) makeSmall(cell, points) end)
  end
  local rest = math.max(ROOM.letters - least, 0) / math.max(all - least, 1)
  for index, column in ipairs(columns) do
    local letters = column.unbroken + 2 + rest * (column.whole - column.unbroken)
    column.width = letters / math.max(least, ROOM.letters)
    cells.colspecs[index] = { cells.colspecs[index][1], column.width }
  end
  if not hasImages then return isSmall end
  eachCell(cells, function(cell, index)
    local room = columns[index].width * ROOM.width
    cell.contents = pandoc.walk_block(pandoc.Div(cell.contents), { Image = function(image)
      if pixelsOf(image) > room then image.attributes.width = string.format('%.2fin', room / 96) end
      return image
    end }).content
  end)
  return isSmall
end

-- There, a bar ends the cell in every text.
local function writeBars(inline)
  local html = inline.text:gsub('[&<]', { ['&'] = '&amp;', ['<'] = '&lt;' }):gsub('|', '&#124;')
  if not inline.text:find('|', 1, true) then return nil end
  return pandoc.RawInline('mediawiki', inline.t == 'Code' and '<code>' .. html .. '</code>' or html)
end

function Table(cells)
  local hasImages = false
  cells = pandoc.walk_block(cells, {
    Code = readBars,
    Math = readBars,
    Image = function() hasImages = true end
  })
  -- Older ones have other names for the parts of a table.
  local isSmall = PANDOC_VERSION >= '2.17' and setWidths(cells, hasImages)
  if FORMAT == 'mediawiki' then return pandoc.walk_block(cells, { Code = writeBars, Str = writeBars }) end
  if FORMAT ~= 'latex' or not isSmall then return cells end
  local smaller = pandoc.RawBlock('latex', '{\\\\scriptsize\\\\setlength{\\\\tabcolsep}{2pt}')
  return pandoc.Div({ smaller, cells, pandoc.RawBlock('latex', '}') })
end

-- The reader takes a table in HTML apart.
function Blocks(blocks)
  if KNOWS_HTML or PANDOC_VERSION < '2.17' then return nil end
  local done, start, depth = pandoc.List(), 0, 0
  for _, block in ipairs(blocks) do
    done:insert(block)
    local tag = block.t == 'RawBlock' and block.format == 'html' and block.text:match('^<(/?table)[%s>]')
    if tag == 'table' then
      if depth == 0 then start = #done end
      depth = depth + 1
    elseif tag == '/table' and depth > 0 then
      depth = depth - 1
      if depth == 0 then
        local html = pandoc.write(pandoc.Pandoc({ table.unpack(done, start) }), 'html')
        while #done >= start do done:remove() end
        for _, read in ipairs(pandoc.read(html, 'html').blocks) do done:insert(read.t == 'Table' and Table(read) or read) end
      end
    end
  end
  return done
end

local function isPlain(inlines)
  for _, inline in ipairs(inlines) do
    local kind = inline.t
    if kind == 'RawInline' or kind == 'LineBreak' then return false end
  end
  return true
end

function Inlines(inlines)
  -- Most are, and to hand them back costs more than to look.
  if isPlain(inlines) then return nil end
  local done, starts, last = {}, {}, nil
  for _, inline in ipairs(inlines) do
    local kind = inline.t
    local html = kind == 'RawInline' and inline.format == 'html' and inline.text or ''
    local opened, closed = html:match('^<(%a+)>$'), html:match('^</(%a+)>$')
    if opened and FORMATS[opened] then
      starts[opened] = #done + 1
    elseif closed and starts[closed] then
      local content = table.move(done, starts[closed], #done, 1, {})
      for at = #done, starts[closed], -1 do done[at] = nil end
      table.insert(done, FORMATS[closed](content))
      starts[closed] = nil
    elseif html:match('^<img%s') or html:match('^<br') then
      for _, block in ipairs(pandoc.read(html, 'html').blocks) do
        for _, read in ipairs(block.content) do table.insert(done, read.t == 'Image' and Image(read) or read) end
      end
      if html:match('^<br') then kind = 'LineBreak' end
    -- The reader makes two breaks of one that a backslash asks for, and a line begins with no blank.
    elseif last ~= 'LineBreak' or kind ~= 'LineBreak' and kind ~= 'Space' then
      table.insert(done, inline)
    end
    last = kind
  end
  return done
end

local function listHeadings(headings, at, level)
  local items = {}
  while headings[at] and headings[at].level > level do
    local heading, nested = headings[at], nil
    local text = pandoc.utils.stringify(heading)
    nested, at = listHeadings(headings, at + 1, heading.level)
    local link = pandoc.Plain({ pandoc.Link(text, '#' .. heading.identifier) })
    table.insert(items, nested and { link, nested } or { link })
  end
  return #items > 0 and pandoc.BulletList(items) or nil, at
end

-- This format knows no formulas, and pandoc finds words for the simplest only.
local function drawFormula(inline)
  if pandoc.write(pandoc.Pandoc({ pandoc.Plain({ inline }) }), 'plain'):sub(1, 1) ~= '$' then return nil end
  local isBlock = inline.mathtype == 'DisplayMath'
  local formula = (isBlock and '\\\\displaystyle ' or '') .. inline.text
  local name = pandoc.utils.sha1(formula):sub(1, 12) .. '.tex'
  if not REDRAWN then
    save(formula, TO_REDRAW, name)
    isWaiting = true
  end
  local drawn = REDRAWN and REDRAWN[name]
  if not drawn then return nil end
  local image = pandoc.Image({}, '')
  redraw(image, drawn)
  -- In half points.
  local lowered = string.format('{\\\\dn%d ', isBlock and 0 or math.floor(drawn.depth * 1.5 + 0.5))
  return pandoc.Span(enclose(pandoc.List({ Image(image) }), 'rtf', lowered, '}'))
end

local function centreFormula(paragraph)
  local formula = #paragraph.content == 1 and paragraph.content[1]
  if not formula or formula.t ~= 'Math' or formula.mathtype ~= 'DisplayMath' then return nil end
  return pandoc.Para({ pandoc.RawInline('rtf', '\\\\qc '), formula })
end

function Pandoc(doc)
  if FORMAT == 'docx' and HAS_SHARED_NOTES then doc.blocks = takeNoteMarks(doc.blocks) end
  if FORMAT == 'rtf' then
    local body = pandoc.walk_block(pandoc.Div(doc.blocks), { Para = centreFormula })
    if PANDOC_VERSION >= '2.17' then body = pandoc.walk_block(body, { Math = drawFormula }) end
    doc.blocks = body.content
  end
  if isWaiting then return pandoc.Pandoc({}) end
  if KNOWS_HTML then
    local visit = {}
    for _, kind in ipairs({ 'Code', 'CodeBlock', 'Div', 'Header', 'Image', 'Link', 'Span' }) do visit[kind] = dropHandlers end
    doc.blocks = pandoc.walk_block(pandoc.Div(doc.blocks), visit).content
  end
  -- Books bring these files along.
  for _, name in ipairs({ 'cover-image', 'css', 'stylesheet' }) do
    local file = doc.meta[name] and pandoc.utils.stringify(doc.meta[name]) or ''
    if not file:match('%.css$') and isOtherFile(file) then doc.meta[name] = nil end
  end
  -- A reader lists its books by their titles.
  if FORMAT == 'epub3' and not doc.meta.title then doc.meta.title = pandoc.MetaInlines({ pandoc.Str(TITLE) }) end
  -- The marker is still there where pandoc's own table of contents would be empty, or at another place.
  for index, block in ipairs(doc.blocks) do
    local marker = block.t == 'Para' and #block.content == 1 and block.content[1].text
    if block.t == 'Para' and type(marker) == 'string' and marker:upper() == '[TOC]' then
      local headings = {}
      for _, other in ipairs(doc.blocks) do
        if other.t == 'Header' then table.insert(headings, other) end
      end
      doc.blocks[index] = listHeadings(headings, 1, 0)
      break
    end
  end
  return doc
end
`
