-- What pandoc reads of another format, as the editor writes it: pictures come along with the text, since nothing else of
-- the file does, and what only machines read stays behind.

-- Not every pandoc can take paths apart by itself.
local FOLDER, FOLDER_NAME = PANDOC_SCRIPT_FILE:match('^(.*[/\\]([^/\\]+)[/\\])')
local SOURCE_FOLDER = SOURCE:match('^.*[/\\]')
local KIND = SOURCE:lower():match('%.(%w+)$')
local count = 0

-- What no address can hold as it is. "%s" would find half a letter where the system counts other bytes as blanks.
local SIGNS = ' \t\n()<>"'
local function encode(address, others)
  return (address:gsub('[' .. SIGNS .. (others or '') .. ']', function(sign) return string.format('%%%02x', sign:byte()) end))
end

-- In pixels, or a part of the page.
local UNITS = { ['in'] = 96, cm = 96 / 2.54, mm = 96 / 25.4, pt = 96 / 72, px = 1, [''] = 1 }
local function readLength(length)
  local number, unit = (length or ''):match('^([%d.]+)(%a*)$')
  local pixels = tonumber(number or '') and UNITS[unit]
  return pixels and string.format('%.0f', tonumber(number) * pixels) or (length or ''):match('^[%d.]+%%$') or ''
end

local ACCENTS = {
  ['^'] = 'hat', ['~'] = 'tilde', ['¯'] = 'bar', ['⃗'] = 'vec', ['˙'] = 'dot', ['¨'] = 'ddot', ['´'] = 'acute',
  ['`'] = 'grave', ['ˇ'] = 'check', ['˘'] = 'breve', ['→'] = 'vec', ['⏞'] = 'overbrace', ['⏟'] = 'underbrace'
}
local function readAccent(found, sign)
  local name = ACCENTS[sign:gsub('\\textasciicircum', '^'):gsub('\\textasciitilde', '~'):gsub('[\\{}%s]', '')]
  return name and '\\' .. name or found
end

-- What holds the signs of a formula apart for other programs, and how they write its number.
local function Math(formula)
  local text = formula.text
    :gsub('(\\%a+set{\\text(%b{})})', readAccent)
    :gsub('\\text{[~%s\\\u{A0}]+%(', '\\text{(')
    -- The window knows no such blanks.
    :gsub('\\mspace{[^{}]*}', '\\ ')
    :gsub('\\text{\\!}%s?', '')
    :gsub('\\text{([%[%]()|])}', '%1')
    :gsub('\\text{∥}', '\\|')
    :gsub('\\text{sup}', '\\sup')
    :gsub('^{}%s*', '')
    :gsub('([%s%*]){}%s*', '%1')
    :gsub('%s+$', '')
    -- What is left of a blank that was written.
    :gsub('([^\\])\\$', '%1')
  if formula.mathtype == 'DisplayMath' then
    text = text:gsub('\\q?quad\\?q?u?a?d?%s*\\text{%(([^{}]*)%)}%s*$', ' \\tag{%1}')
  end
  formula.text = text
  return formula
end

local function Image(image)
  -- A formula that was too wide for a Word document.
  local formula = KIND == 'docx' and pandoc.utils.stringify(image.caption):match('^%$%$(.*)%$%$$')
  if formula then return pandoc.Math('DisplayMath', formula) end
  local width, height = readLength(image.attributes.width), readLength(image.attributes.height)
  local type, data = pandoc.mediabag.lookup(image.src)
  if data then
    -- Whoever runs this puts the picture itself in the place of its name.
    count = count + 1
    local name = count .. '.' .. (type or 'png'):match('[%w+.-]+$')
    local file = assert(io.open(FOLDER .. name, 'wb'))
    file:write(data)
    file:close()
    image.src = FOLDER_NAME .. ':' .. name
  else
    image.src = encode(image.src)
    -- The new document has no folder yet.
    if not image.src:match('^%a[%w+.-]*:') and not image.src:match('^[/\\]') then
      image.src = encode(SOURCE_FOLDER, '%%?#') .. image.src
    end
  end
  image.attr = pandoc.Attr()
  if width == '' then return image end
  -- Whoever runs this knows how large the picture itself is.
  return { image, pandoc.RawInline('markdown', '\u{FDD0}size:' .. width .. ',' .. height .. '\u{FDD1}') }
end

-- The words below a picture stay in sight.
local function Figure(figure)
  local words = figure.caption.long
  local blocks = pandoc.walk_block(pandoc.Div(figure.content), {
    Image = function(image)
      if #image.caption == 0 and words[1] then image.caption = words[1].content end
      return image
    end,
    Plain = function(plain) return pandoc.Para(plain.content) end,
  }).content
  for _, block in ipairs(words) do table.insert(blocks, pandoc.Para(block.content)) end
  return blocks
end

local function fromHex(text)
  return (text:gsub('%x%x', function(hex) return string.char(tonumber(hex, 16)) end))
end

local TITLE = '^\u{FDD0}title:(%x*)\u{FDD1}'
local function Link(link)
  link.attr = pandoc.Attr()
  local first = link.content[1]
  local title = first and first.t == 'Str' and first.text:match(TITLE)
  if title then
    link.title = fromHex(title)
    local words = first.text:gsub(TITLE, '')
    link.content[1] = pandoc.Str(words)
  end
  return link
end

-- Its words are commands of another language.
local function Cite(cite)
  local sources = {}
  for _, citation in ipairs(cite.citations) do table.insert(sources, '@' .. citation.id) end
  return pandoc.RawInline('markdown', '[' .. table.concat(sources, '; ') .. ']')
end

-- Notes, and further references to them, are raised anyway.
local function Superscript(raised)
  local only = #raised.content == 1 and raised.content[1]
  local isNote = only and (only.t == 'Note' or only.t == 'RawInline' and only.text:match('^%[%^%d+%]$'))
  return isNote and only or nil
end

local function SmallCaps(text)
  return text.content
end

local TAGS = { kbd = 'kbd', mark = 'mark', underline = 'u' }
local function Span(span)
  local tag = TAGS[span.classes[1]]
  if not tag then return span.content end
  table.insert(span.content, 1, pandoc.RawInline('html', '<' .. tag .. '>'))
  table.insert(span.content, pandoc.RawInline('html', '</' .. tag .. '>'))
  return span.content
end

-- What the file says and pandoc does not see stands between two signs in the text: cuts it there. Each piece has the mark
-- that stood before it.
local function cutAtMarks(text, kind)
  local pieces, mark, start = {}, nil, 1
  for stop, found, after in text:gmatch('()\u{FDD0}(' .. kind .. ')\u{FDD1}()') do
    table.insert(pieces, { mark = mark, text = text:sub(start, stop - 1) })
    mark, start = found, after
  end
  table.insert(pieces, { mark = mark, text = text:sub(start) })
  return pieces
end

-- Code that was written as paragraphs.
local function readCode(paragraph)
  local first = paragraph.content[1]
  local block = first and first.t == 'Str' and first.text:match('^\u{FDD0}block:(%x*)\u{FDD1}$')
  if not block then return nil end
  local language, code = fromHex(block):match('^([^\n]*)\n(.*)$')
  return pandoc.CodeBlock(code, pandoc.Attr('', language ~= '' and { language } or {}))
end

-- The words of a picture stand before it.
local PICTURE = '\u{FDD0}picture:(%x*)\u{FDD1}$'
local function namePictures(inlines)
  for at, image in ipairs(inlines) do
    local before = inlines[at - 1]
    local words = image.t == 'Image' and before and before.t == 'Str' and before.text:match(PICTURE)
    if words then
      local text, title = fromHex(words):match('^([^\n]*)\n(.*)$')
      before.text = before.text:gsub(PICTURE, '')
      inlines[at - 1] = before
      image.caption = { pandoc.Str(text) }
      image.title = title
      inlines[at] = image
    end
  end
  return inlines
end

-- Paragraphs that are quoted one by one.
local QUOTED = '^\u{FDD0}quote\u{FDD1}'
local function gatherQuotes(blocks)
  local done = pandoc.List()
  for _, block in ipairs(blocks) do
    local content = block.t == 'Para' and block.content
    local word = content and content[1] and content[1].t == 'Str' and content[1].text
    if word and word:match(QUOTED) then
      content[1] = pandoc.Str((word:gsub(QUOTED, '')))
      local last = done[#done]
      if last and last.t == 'BlockQuote' then
        last.content:insert(pandoc.Para(content))
      else
        done:insert(pandoc.BlockQuote({ pandoc.Para(content) }))
      end
    else
      done:insert(block)
    end
  end
  return done
end

-- Tags and references to notes stand there as they are written here.
local function Str(word)
  if not word.text:find('\u{FDD0}', 1, true) then return nil end
  -- Lists in cells stay as they were read, and what is no code any more has no language.
  local text = word.text:gsub('\u{FDD0}more\u{FDD1}', ''):gsub('\u{FDD0}%a+:%x*\u{FDD1}', '')
  local parts = {}
  for _, piece in ipairs(cutAtMarks(text, '[<%[][^>%]]+[>%]]')) do
    local format = piece.mark and piece.mark:match('^<') and 'html' or 'markdown'
    if piece.mark then table.insert(parts, pandoc.RawInline(format, piece.mark)) end
    if piece.text ~= '' then table.insert(parts, pandoc.Str(piece.text)) end
  end
  return parts
end

local WORDS = { Str = true, Space = true, SoftBreak = true }

-- Pages draw a formula beside what it means, or leave it to a program to draw what they say.
local function Formula(span)
  local isSource = span.classes:includes('math')
  local isBlock = span.classes:includes(isSource and 'display' or 'katex-display')
  if not isBlock and not isSource and not span.classes:includes('katex') then return nil end
  local label = span.attributes.role == 'math' and span.attributes['aria-label']
  if isSource and span.content:find_if(function(inline) return inline.t == 'Str' end) then
    -- Words around formulas, or with a look of their own, are no source.
    if span.content:find_if(function(inline) return not WORDS[inline.t] end) then return nil end
    label = pandoc.utils.stringify(span)
  end
  local formula = label and pandoc.Math('InlineMath', label)
  pandoc.walk_inline(span, { Math = function(math) formula = formula or math end })
  if formula and isBlock then formula.mathtype = 'DisplayMath' end
  return formula or nil
end

-- Between two signs of direction, which keep its brackets where they are.
local function Code(code)
  code.text = code.text:gsub('^\u{200E}(.*)\u{200E}$', '%1')
  return code
end

-- Pandoc escapes bars only in plain text, and a bar ends the cell.
local function escapeBars(inline)
  inline.text = inline.text:gsub('|', '\\|')
  return inline
end

local function hasOnlyText(rows)
  for _, row in ipairs(rows) do
    for _, cell in ipairs(row) do
      for _, block in ipairs(cell) do
        if block.t ~= 'Plain' and block.t ~= 'Para' then return false end
      end
    end
  end
  return true
end

-- A cell has one line here, in which paragraphs and lines can still begin.
local function toLine(cell)
  local content = {}
  for at, block in ipairs(cell) do
    if at > 1 then table.insert(content, pandoc.LineBreak()) end
    for _, inline in ipairs(block.content) do table.insert(content, inline) end
  end
  local changes = {
    Code = escapeBars,
    LineBreak = function() return pandoc.RawInline('html', '<br>') end,
    Math = escapeBars,
  }
  return { pandoc.walk_block(pandoc.Plain(content), changes) }
end

-- What the file says of its columns and pandoc leaves out stands between two signs in one of the first words.
local SIDES = { c = 'AlignCenter', r = 'AlignRight' }
local function takeMark(cells)
  local mark
  local unmarked = pandoc.walk_block(pandoc.Div({ cells }), {
    Str = function(word)
      local before, found, after = word.text:match('^(.-)\u{FDD0}([hcr-]*)\u{FDD1}(.*)$')
      if not found then return nil end
      mark = found
      return before .. after == '' and {} or pandoc.Str(before .. after)
    end
  }).content[1]
  return unmarked, mark or ''
end

local function isSame(one, other)
  for at, cell in ipairs(one) do
    if pandoc.utils.stringify(cell) ~= pandoc.utils.stringify(other[at]) then return false end
  end
  return true
end

local function isBlank(row)
  for _, cell in ipairs(row) do
    if pandoc.utils.stringify(cell) ~= '' then return false end
  end
  return true
end

local function Table(cells)
  local mark
  cells, mark = takeMark(cells)
  local simple = pandoc.utils.to_simple_table and pandoc.utils.to_simple_table(cells) or cells
  -- Columns are as wide as their words need.
  for at in ipairs(simple.widths) do simple.widths[at] = 0 end
  if mark:match('^h') and isBlank(simple.headers) and #simple.rows > 0 then
    simple.headers = table.remove(simple.rows, 1)
  end
  -- LaTeX has a second head for the pages that follow.
  local hasHead = KIND == 'tex' and not isBlank(simple.headers)
  if hasHead and simple.rows[1] and isSame(simple.headers, simple.rows[1]) then table.remove(simple.rows, 1) end
  for at = 1, #simple.aligns do
    simple.aligns[at] = SIDES[mark:gsub('^h', ''):sub(at, at)] or simple.aligns[at]
  end
  -- Any other table is written as HTML, which needs none of this.
  if hasOnlyText({ simple.headers }) and hasOnlyText(simple.rows) then
    for at, cell in ipairs(simple.headers) do simple.headers[at] = toLine(cell) end
    for _, row in ipairs(simple.rows) do
      for at, cell in ipairs(row) do row[at] = toLine(cell) end
    end
  elseif simple ~= cells and #simple.caption > 0 then
    -- There, its words would stand in the table and once more below it.
    local words = pandoc.Para(simple.caption)
    simple.caption = {}
    return { pandoc.utils.from_simple_table(simple), words }
  end
  return simple == cells and cells or pandoc.utils.from_simple_table(simple)
end

local BLANKS = { SoftBreak = true, LineBreak = true, Space = true }

-- A formula that stands by itself is a block of its own here.
local function Para(paragraph)
  local first = paragraph.content[1]
  -- How older ones mark a picture with words below it.
  if first and first.t == 'Image' and first.title:match('^fig:') and #first.caption > 0 then
    return { pandoc.Para({ first }), pandoc.Para(first.caption) }
  end
  local hasWords = paragraph.content:find_if(function(inline) return inline.t ~= 'Math' and not BLANKS[inline.t] end)
  local blocks, text = {}, {}
  local function endText()
    while #text > 0 and BLANKS[text[#text].t] do table.remove(text) end
    if #text > 0 then table.insert(blocks, pandoc.Para(text)) end
    text = {}
  end
  for _, inline in ipairs(paragraph.content) do
    -- In an OpenDocument all look alike.
    if KIND == 'odt' and hasWords and inline.t == 'Math' then inline.mathtype = 'InlineMath' end
    if inline.t == 'Math' and inline.mathtype == 'DisplayMath' then
      endText()
      table.insert(blocks, pandoc.RawBlock('markdown', '$$\n' .. inline.text:match('^%s*(.-)%s*$') .. '\n$$\n'))
    elseif inline.t == 'RawInline' and inline.text == '<hr>' then
      endText()
      table.insert(blocks, pandoc.HorizontalRule())
    elseif #text > 0 or not BLANKS[inline.t] then
      table.insert(text, inline)
    end
  end
  endText()
  return blocks
end

local function Div(div)
  return div.content
end

local function fence(text, language)
  local sign = '```'
  while text:find(sign, 1, true) do sign = sign .. '`' end
  return pandoc.RawBlock('markdown', table.concat({ sign .. language, (text:gsub('\n$', '')), sign, '' }, '\n'))
end

-- Pandoc would write code at the start of an item as text.
local function fenceFirst(list)
  local items = list.content
  for _, item in ipairs(items) do
    local first = item[1]
    if first and first.t == 'CodeBlock' and #first.classes == 0 then item[1] = fence(first.text, '') end
  end
  list.content = items
  return list
end

-- What a page of code says of its looks is no language.
local function CodeBlock(code)
  code.classes = code.classes:filter(function(class) return not class:match('^sourceCode$') and not class:match('^number') end)
  local pieces = cutAtMarks(code.text, 'code:%x*')
  if #pieces == 1 then return code end
  -- In a Word document, blocks that follow each other are read as one.
  local blocks = {}
  for _, piece in ipairs(pieces) do
    if piece.mark then
      table.insert(blocks, fence(piece.text, fromHex(piece.mark:match(':(.*)'))))
    elseif piece.text ~= '' then
      table.insert(blocks, pandoc.CodeBlock(piece.text))
    end
  end
  return blocks
end

local BOX = '<input[^>]*%stype="?checkbox[^>]*>'
local box = function(tag) return tag:match('%schecked') and '☒' or '☐' end
-- The style of one that was exported here says that its texts keep their lines.
local KEEPS_LINES = '%.markdown%-body p,[^{}]*{%s*white%-space: pre%-wrap'
local function readPage(doc)
  if KIND ~= 'html' then return doc end
  local file = assert(io.open(SOURCE, 'rb'))
  local page = file:read('a')
  file:close()
  if not page:match(KEEPS_LINES) then return doc end
  local matter = doc.blocks[1]
  if matter and matter.t == 'CodeBlock' and matter.classes[1] == 'front-matter' then
    doc.blocks[1] = pandoc.RawBlock('markdown', '---\n' .. matter.text .. '\n---\n')
    doc.meta = pandoc.Meta({})
  end
  doc.blocks = pandoc.walk_block(pandoc.Div(doc.blocks), { SoftBreak = pandoc.LineBreak }).content
  return doc
end

-- The pages of a book come with their tags.
local function RawInline(raw)
  if KIND ~= 'epub' then return nil end
  if raw.text:match('^' .. BOX) then return pandoc.Str(box(raw.text)) end
  return raw.text == '</input>' and {} or nil
end

local function Plain(plain)
  local content = plain.content
  local box, blank = content[1], content[2]
  if box and (box.text == '☒' or box.text == '☐') and blank and blank.t == 'SoftBreak' then
    content[2] = pandoc.Space()
  end
  for at, inline in ipairs(content) do
    if KIND == 'odt' and inline.t == 'Math' then content[at] = pandoc.Math('InlineMath', inline.text) end
  end
  plain.content = content
  return plain
end

-- A Word document has all paragraphs of a list side by side. The first word of some says that they go on with an item.
local MORE = '^\u{FDD0}more\u{FDD1}'
local function takeMore(block)
  if block.t == 'CodeBlock' then
    local isMore = block.text:match(MORE) ~= nil
    block.text = block.text:gsub(MORE, '')
    return isMore
  end
  local content = (block.t == 'Para' or block.t == 'Plain') and block.content
  local word = content and content[1] and content[1].text
  if not word or not word:match(MORE) then return false end
  content[1] = pandoc.Str((word:gsub(MORE, '')))
  block.content = content
  return true
end

-- Pandoc reads the words above a table twice.
local function isCaption(block, cells)
  local caption = cells.caption.long
  local words = caption and pandoc.utils.stringify(pandoc.Div(caption)) or ''
  return words ~= '' and block and pandoc.utils.stringify(block) == words
end

-- Tells as well whether the blocks go on with what stands before them.
local function joinItems(blocks)
  local done, items, goesOn, isMore = pandoc.List(), nil, false, false
  local function readItems(list)
    local found = pandoc.List()
    for _, item in ipairs(list.content) do
      local content, isPart = joinItems(item)
      local before = found[#found] or items and items[#items]
      if isPart and before then
        before:extend(content)
        goesOn = true
      else
        found:insert(content)
      end
    end
    if #found > 0 and items and goesOn and done[#done].t == list.t then
      items:extend(found)
    elseif #found > 0 then
      done:insert(list)
      items = found
    end
    goesOn = goesOn and #found == 0
    done[#done].content = items
  end
  for at, block in ipairs(blocks) do
    if block.t == 'BulletList' or block.t == 'OrderedList' then
      readItems(block)
    else
      local isPart
      if block.t == 'BlockQuote' or block.t == 'Div' then
        block.content, isPart = joinItems(block.content)
      else
        isPart = takeMore(block)
      end
      isMore = isMore or at == 1 and isPart
      if block.t == 'Table' and isCaption(done[#done], block) then done:remove() end
      done:insert(block)
      items = nil
    end
  end
  return done, isMore
end

local function isLetter(code)
  local isLatin = code < 0x80 and string.char(code):match('%a') ~= nil
  return isLatin or code >= 0xC0 and code < 0x2000 or code >= 0x2E80
end

-- Numbers, single letters and daggers, also in brackets. Other words that lead to a note belong to the text.
local function isNoteSign(words)
  local sign, letters = words:gsub('[!-/:-@[-`{-~]', ''), 0
  for _, code in utf8.codes(sign) do
    if isLetter(code) then letters = letters + 1 end
  end
  local isRoman = sign:match('^l?x?[lc]?x*i?[vx]?i*$') or sign:match('^L?X?[LC]?X*I?[VX]?I*$')
  return isRoman ~= nil or letters <= 1 and not sign:match(' ')
end

-- Pages have their notes at the end, where numbers in the text lead, and lists that only machines read.
local function findNotes(doc)
  local blocks, isHidden = {}, false
  for _, block in ipairs(doc.blocks) do
    local tag = block.t == 'RawBlock' and block.text or ''
    isHidden = isHidden or tag:match('^<nav[^>]*%shidden') ~= nil
    if not isHidden then table.insert(blocks, block) end
    isHidden = isHidden and tag ~= '</nav>'
  end
  doc.blocks = blocks
  local body, used, notes = pandoc.Div(blocks), {}, {}
  pandoc.walk_block(body, { Link = function(link) used[link.target] = true end })
  local function take(div)
    if not div.classes:includes('footnotes') then return nil end
    local found = {}
    for _, block in ipairs(div.content) do
      if block.t ~= 'OrderedList' and block.t ~= 'HorizontalRule' then return nil end
      for _, item in ipairs(block.t == 'OrderedList' and block.content or {}) do
        local note = #item == 1 and item[1].t == 'Div' and item[1]
        -- A note that nothing leads to would be lost.
        if not note or not used['#' .. note.identifier] then return nil end
        found['#' .. note.identifier] = pandoc.walk_block(note, {
          Link = function(link) return (link.classes[1] or ''):match('^footnote%-back') and {} or nil end
        }).content
      end
    end
    for target, content in pairs(found) do notes[target] = content end
    return {}
  end
  body = pandoc.walk_block(body, { Div = take })
  if not next(notes) then return doc end
  -- Another reference to a note has its number, which is known where all notes are found here.
  local count, numbers, hasOthers = 0, {}, false
  pandoc.walk_block(body, { Note = function() hasOthers = true end })
  doc.blocks = pandoc.walk_block(body, {
    Link = function(link)
      local note, number = notes[link.target], numbers[link.target]
      if not note then return nil end
      local reference
      if number and not hasOthers then
        reference = pandoc.RawInline('markdown', '[^' .. number .. ']')
      else
        count = count + 1
        numbers[link.target] = count
        reference = pandoc.Note(note)
      end
      if isNoteSign(pandoc.utils.stringify(link)) then return reference end
      table.insert(link.content, reference)
      return link.content
    end
  }).content
  return doc
end

local MACHINE_KEYS = { 'generator', 'identifier', 'lang', 'language', 'viewport' }
local function Meta(meta)
  for _, key in ipairs(MACHINE_KEYS) do meta[key] = nil end
  for key, value in pairs(meta) do
    if pandoc.utils.stringify(value) == '' then meta[key] = nil end
  end
  return meta
end

-- Tables come first: what is left of paragraphs then stands in the text itself.
return {
  {
    Pandoc = function(doc)
      if KIND == 'docx' then doc.blocks = (joinItems(doc.blocks)) end
      if KIND == 'odt' then
        doc.blocks = pandoc.walk_block(pandoc.Div(gatherQuotes(doc.blocks)), { Para = readCode, Plain = readCode, Inlines = namePictures }).content
      end
      return findNotes(readPage(doc))
    end
  },
  { Link = Link, Span = Formula },
  {
    BulletList = fenceFirst,
    Cite = Cite,
    Code = Code,
    CodeBlock = CodeBlock,
    Div = Div,
    Figure = Figure,
    Image = Image,
    Math = Math,
    Meta = Meta,
    OrderedList = fenceFirst,
    RawInline = RawInline,
    SmallCaps = SmallCaps,
    Span = Span,
    Str = Str,
    Superscript = Superscript,
    Table = Table,
  },
  { Para = Para, Plain = Plain },
}
