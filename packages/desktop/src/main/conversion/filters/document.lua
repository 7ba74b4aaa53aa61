-- The document as a whole, when all its parts are done.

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

local isBlockFormula = function(formula) return formula.mathtype == 'DisplayMath' end

local function findDrawn(formula)
  return find('data:application/x-tex,' .. (isBlockFormula(formula) and '\\displaystyle ' or '') .. formula.text)
end

-- Word lets what it cannot break, such as a matrix, run off the sheet.
local function fitFormula(formula)
  local drawn = widthOf(formula.text) > LINE * 1.2 and findDrawn(formula)
  return drawn and show(pandoc.Image({ pandoc.Str('$$' .. formula.text:match('^%s*(.-)%s*$') .. '$$') }, ''), drawn) or nil
end

-- This format knows no formulas, and pandoc finds words for the simplest only, and none for their numbers.
local function drawFormula(inline)
  local words = pandoc.write(pandoc.Pandoc({ pandoc.Plain({ inline }) }), 'plain')
  if words:sub(1, 1) ~= '$' and not inline.text:find('\\tag', 1, true) then return nil end
  local isBlock = isBlockFormula(inline)
  local drawn = findDrawn(inline)
  if not drawn then return nil end
  -- In half points.
  local lowered = string.format('{\\dn%d ', isBlock and 0 or math.floor(drawn.depth * 1.5 + 0.5))
  return pandoc.Span(enclose(pandoc.List({ show(pandoc.Image({}, ''), drawn) }), 'rtf', lowered, '}'))
end

local function centreFormula(paragraph)
  local formula = #paragraph.content == 1 and paragraph.content[1]
  if not formula or formula.t ~= 'Math' or formula.mathtype ~= 'DisplayMath' then return nil end
  return pandoc.Para({ pandoc.RawInline('rtf', '\\qc '), formula })
end

-- The others name files that the book would bring along.
local BOOK_DATA = setOf([[
  title subtitle author creator contributor publisher date lang dir identifier rights subject description abstract
  keywords type format relation coverage belongs-to-collection group-position page-progression-direction toc-title
]])

local function Pandoc(doc)
  if FORMAT == 'docx' and HAS_SHARED_NOTES then doc.blocks = takeNoteMarks(doc.blocks) end
  if FORMAT == 'docx' then doc.blocks = pandoc.walk_block(pandoc.Div(doc.blocks), { Math = fitFormula }).content end
  if FORMAT == 'rtf' then
    local body = pandoc.walk_block(pandoc.Div(doc.blocks), { Para = centreFormula })
    if PANDOC_VERSION >= '2.17' then body = pandoc.walk_block(body, { Math = drawFormula }) end
    doc.blocks = body.content
  end
  if isWaiting then return pandoc.Pandoc({}) end
  if FORMAT == 'epub3' then
    for name in pairs(doc.meta) do
      if not BOOK_DATA[name] then doc.meta[name] = nil end
    end
    -- A reader lists its books by their titles.
    doc.meta.title = doc.meta.title or pandoc.MetaInlines({ pandoc.Str(TITLE) })
    -- Pandoc would put it there, too, under the name of a heading with the same words.
    local first = doc.blocks[1]
    if not first or first.t ~= 'Header' or first.level > 1 then
      local title = { pandoc.Str(pandoc.utils.stringify(doc.meta.title)) }
      table.insert(doc.blocks, 1, pandoc.Header(1, title, pandoc.Attr('_title', { 'unnumbered' })))
    end
  end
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

local last = { Image = keepShown }
if KNOWS_HTML then
  last.Blocks = pairBlocks
  function last.Inlines(inlines) return pairTags(inlines, pandoc.RawInline) end
  for _, kind in ipairs({ 'Code', 'CodeBlock', 'Div', 'Header', 'Link', 'Span' }) do last[kind] = cleanAttributes end
  function last.Image(image) return keepShown(image) or cleanAttributes(image) end
end
-- This format names places by bookmarks, and pandoc writes none.
if FORMAT == 'rtf' then
  local function nameOf(anchor)
    return (#anchor > 40 or anchor:find('[^%w._-]')) and 'X' .. pandoc.utils.sha1(anchor):sub(2) or anchor
  end
  local function markPlace(element)
    if element.identifier == '' then return nil end
    local name = nameOf(element.identifier)
    table.insert(element.content, 1, pandoc.RawInline('rtf', '{\\*\\bkmkstart ' .. name .. '}{\\*\\bkmkend ' .. name .. '}'))
    return element
  end
  last.Header, last.Span = markPlace, markPlace
  function last.Link(link)
    link.target = link.target:gsub('^#(.+)', function(anchor) return '#' .. nameOf(anchor) end)
    return link
  end
end

-- One after the other goes through the whole document, what its data say included.
return {
  { Blocks = readBlocks },
  { Header = Header },
  { Code = Code, Link = Link, Math = Math, Note = Note, Span = Span, Inlines = Inlines },
  { Image = Image, RawInline = cleanTags, RawBlock = cleanTags },
  { BulletList = BulletList, CodeBlock = CodeBlock, OrderedList = OrderedList, Div = Div, Table = Table },
  { Pandoc = Pandoc },
  last
}
