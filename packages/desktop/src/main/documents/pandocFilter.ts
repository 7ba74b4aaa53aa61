import type { ExportRequest } from '../../common/records'

/** In pandoc's language, whatever the text holds. */
const quote = (text: string): string =>
  `"${[...Buffer.from(text)].map((byte) => `\\x${byte.toString(16).padStart(2, '0')}`).join('')}"`

/** For a format that only names its pictures: where those are put that are no files, and what it calls that folder. */
export interface PictureFolder {
  path: string
  name: string
  /** The file goes to another folder than the document's, and needs copies of its pictures. */
  isElsewhere: boolean
}

/**
 * What pandoc's reader leaves out: numbers stay numbers in nested lists, what the editor writes as HTML within a line
 * keeps its look in formats that know no HTML, and so do tables in HTML; code and formulas in cells show no backslash
 * that only keeps a bar from ending the cell, columns are as wide as their words need, pictures have the size that they
 * have in the window and fit on the sheet, and diagrams come as the pictures that were drawn of them.
 */
export function pandocFilter(
  { diagrams = [], title }: Pick<ExportRequest, 'diagrams' | 'title'>,
  folder?: PictureFolder,
): string {
  const entries = diagrams.map(({ type, source, address, width }) => {
    const size = width ? `{ width = '${width}px' }` : '{}'
    return `  [${quote(`${type}\n${source.trim()}`)}] = { ${quote(address)}, ${size} },\n`
  })
  const pictures = folder
    ? `{ path = ${quote(folder.path)}, name = ${quote(folder.name)}, isElsewhere = ${folder.isElsewhere} }`
    : 'nil'
  const data = `local DIAGRAMS = {\n${entries.join('')}}\nlocal FOLDER = ${pictures}\nlocal TITLE = ${quote(title)}`
  return `${data}\n${FILTER}`
}

const FILTER = `
local HAS_SHEETS = FORMAT == 'docx' or FORMAT == 'odt' or FORMAT == 'rtf'
local KNOWS_HTML = FORMAT == 'epub3' or FORMAT == 'mediawiki'
-- Of a sheet's text, in pixels and in letters.
local ROOM = { width = 576, height = 768, letters = 68 }

local FORMATS = {
  u = pandoc.Underline,
  sub = pandoc.Subscript,
  sup = pandoc.Superscript,
  mark = function(content) return pandoc.Span(content, pandoc.Attr('', { 'mark' })) end,
  b = pandoc.Strong,
  strong = pandoc.Strong,
  i = pandoc.Emph,
  em = pandoc.Emph,
  del = pandoc.Strikeout,
  s = pandoc.Strikeout
}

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

local function fit(image, room)
  local given = image.attributes.width or ''
  if image.attributes.height or given:match('%%') then return image end
  local isThere, type, data = pcall(pandoc.mediabag.fetch, image.src)
  if not isThere or not data then return image end
  -- Else it would be fetched once more.
  if not image.src:match('^data:') then pandoc.mediabag.insert(image.src, type, data) end
  local width, height = sizeOf(data)
  if not width or width == 0 or height == 0 then return image end
  local shown = math.min(tonumber(given:match('^[%d.]+')) or width, room, ROOM.height * width / height)
  image.attributes.width = string.format('%.2fin', shown / 96)
  return image
end

function Image(image)
  if HAS_SHEETS then return fit(image, ROOM.width) end
  local isData = image.src:match('^data:')
  if not FOLDER or not isData and (not FOLDER.isElsewhere or image.src:match('^%a[%w+.-]+:')) then return image end
  local isThere, type, data = pcall(pandoc.mediabag.fetch, image.src)
  if not isThere then return image end
  -- Not every picture has a type that pandoc knows.
  local extension = (type or ''):match('/(%a+)')
  local name = pandoc.utils.sha1(data):sub(1, 12) .. (extension and '.' .. extension or '')
  local file = assert(io.open(FOLDER.path .. '/' .. name, 'wb'))
  file:write(data)
  file:close()
  image.src = FOLDER.name .. '/' .. name
  return image
end

function CodeBlock(code)
  local source = code.text:match('^%s*(.-)%s*$')
  local diagram = DIAGRAMS[(code.classes[1] or '') .. '\\n' .. source]
  if not diagram then return code end
  return pandoc.Para({ Image(pandoc.Image({}, diagram[1], '', pandoc.Attr('', {}, diagram[2]))) })
end

function OrderedList(list)
  if list.style == 'DefaultStyle' then list.style = 'Decimal' end
  return list
end

local function readBars(inline)
  inline.text = inline.text:gsub('(\\\\+)|', function(escape) return escape:sub(1, #escape // 2) .. '|' end)
  return inline
end

local function eachCell(cells, visit)
  local function visitRows(rows)
    for _, row in ipairs(rows) do
      -- A cell over several columns tells nothing about one of them.
      if #row.cells == #cells.colspecs then
        for column, cell in ipairs(row.cells) do visit(cell, column) end
      end
    end
  end
  visitRows(cells.head.rows)
  for _, body in ipairs(cells.bodies) do visitRows(body.body) end
end

local pixelsOf = function(image) return (tonumber((image.attributes.width or ''):match('^([%d.]+)in$')) or 0) * 96 end

-- In letters: the whole text of a cell, and what of it cannot be broken.
local function measure(cell)
  local content = pandoc.Div(cell.contents)
  local text = pandoc.utils.stringify(content)
  local whole, unbroken = utf8.len(text) or #text, 1
  for word in text:gmatch('%S+') do unbroken = math.max(unbroken, utf8.len(word) or #word) end
  pandoc.walk_block(content, { Image = function(image)
    local letters = pixelsOf(image) * ROOM.letters / ROOM.width
    whole, unbroken = whole + letters, math.max(unbroken, letters)
  end })
  -- A short text stays on one line.
  return whole, math.min(whole <= 12 and whole or unbroken, ROOM.letters / 4)
end

-- As a browser does it: each column has room for its words, and what is left goes to those with long texts.
local function setWidths(cells)
  local columns, all, least = {}, 0, 0
  for column = 1, #cells.colspecs do columns[column] = { whole = 1, unbroken = 1 } end
  eachCell(cells, function(cell, index)
    local column = columns[index]
    local whole, unbroken = measure(cell)
    column.whole, column.unbroken = math.max(column.whole, whole), math.max(column.unbroken, unbroken)
  end)
  for _, column in ipairs(columns) do
    all, least = all + column.whole + 2, least + column.unbroken + 2
  end
  local isWide = all > ROOM.letters
  local rest = math.max(ROOM.letters - least, 0) / math.max(all - least, 1)
  for index, column in ipairs(columns) do
    local letters = column.unbroken + 2 + rest * (column.whole - column.unbroken)
    column.width = letters / math.max(least, ROOM.letters)
    cells.colspecs[index] = { cells.colspecs[index][1], isWide and column.width or nil }
  end
  if not isWide then return end
  eachCell(cells, function(cell, index)
    local room = columns[index].width * ROOM.width
    cell.contents = pandoc.walk_block(pandoc.Div(cell.contents), { Image = function(image)
      if pixelsOf(image) > room then image.attributes.width = string.format('%.2fin', room / 96) end
      return image
    end }).content
  end)
end

function Table(cells)
  cells = pandoc.walk_block(cells, { Code = readBars, Math = readBars })
  -- Older ones have other names for the parts of a table.
  if PANDOC_VERSION >= '2.17' then setWidths(cells) end
  return cells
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

function Inlines(inlines)
  local done, starts = {}, {}
  for index, inline in ipairs(inlines) do
    local html = inline.t == 'RawInline' and inline.format == 'html' and inline.text or ''
    local opened, closed = html:match('^<(%a+)>$'), html:match('^</(%a+)>$')
    if opened and FORMATS[opened] then
      starts[opened] = #done + 1
    elseif closed and starts[closed] then
      local content = {}
      for at = starts[closed], #done do
        table.insert(content, done[at])
        done[at] = nil
      end
      table.insert(done, FORMATS[closed](content))
      starts[closed] = nil
    elseif html:match('^<img%s') or html:match('^<br') then
      for _, block in ipairs(pandoc.read(html, 'html').blocks) do
        for _, read in ipairs(block.content) do table.insert(done, read.t == 'Image' and Image(read) or read) end
      end
    -- The reader makes two of one that a backslash asks for.
    elseif inline.t ~= 'LineBreak' or index == 1 or inlines[index - 1].t ~= 'LineBreak' then
      table.insert(done, inline)
    end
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

function Pandoc(doc)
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
