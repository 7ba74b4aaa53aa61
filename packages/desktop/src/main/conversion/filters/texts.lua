-- What the editor writes as HTML, or shows otherwise than pandoc, keeps its look and its number.

local function enclose(content, format, before, after)
  table.insert(content, 1, pandoc.RawInline(format, before))
  table.insert(content, pandoc.RawInline(format, after))
  return content
end

-- Word processors know such words by their style.
local function mark(content)
  if FORMAT == 'rtf' then enclose(content, 'rtf', '{\\highlight3 ', '}') end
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
  s = pandoc.Strikeout,
  code = function(content)
    -- It may hold links.
    return pandoc.walk_inline(pandoc.Span(content), { Str = function(word) return pandoc.Code(word.text) end })
  end
}

-- A word's reading stands behind it: pandoc reads no word back that has another one above it.
if not KNOWS_HTML then
  function FORMATS.rp() return pandoc.Span({}) end
  function FORMATS.rt(content)
    table.insert(content, 1, pandoc.Str('('))
    table.insert(content, pandoc.Str(')'))
    return pandoc.Span(content)
  end
end

-- What the window draws and pandoc does not know.
local COMMANDS = {
  cfrac = '\\frac', dbinom = '\\binom', tbinom = '\\binom', operatornamewithlimits = '\\operatorname*',
  R = '\\mathbb{R}', N = '\\mathbb{N}', Z = '\\mathbb{Z}', Reals = '\\mathbb{R}', Bbb = '\\mathbb',
  degree = '{}^\\circ', square = '□', blacksquare = '■', empty = '\\emptyset', hline = '',
  cancel = '', bcancel = '', xcancel = '', sout = '', smash = '', mathclap = '', llap = '', rlap = '',
  tiny = '', small = '', footnotesize = '', normalsize = '', large = '', Large = '', LARGE = '', huge = '', Huge = '',
  limits = ''
}

-- About as many letters as a formula is wide.
local function widthOf(formula)
  local width = 0
  if formula:find('\\\\', 1, true) then
    for row in (formula .. '\\\\'):gmatch('(.-)\\\\') do width = math.max(width, widthOf(row)) end
    return width
  end
  local function add(share)
    return function(part)
      width = width + share * widthOf(part:sub(2, -2))
      return ''
    end
  end
  local rest = formula
    :gsub('\\%a?frac%s*(%b{})%s*(%b{})', function(above, below)
      width = width + math.max(widthOf(above), widthOf(below))
      return ''
    end)
    :gsub('[_^]%s*(%b{})', add(0.6))
    :gsub('\\text%a*%s*(%b{})', add(1))
    :gsub('\\[cl]?dots', '...')
    :gsub('\\%a+', 'x')
    :gsub('\\.', '')
    :gsub('[%s{}_^]', '')
    :gsub('[=+<>&-]', 'xx')
  return width + (utf8.len(rest) or #rest)
end

-- A line can end before these.
local BREAKS = setOf([[
  = + - < > \le \leq \ge \geq \approx \equiv \sim \to \rightarrow \Rightarrow \implies \iff \times \pm \cup \cap
]])
local LINE = 62

-- Word processors break no formula, or not all of them do.
local function breakLines(formula)
  if widthOf(formula) <= LINE then return { formula } end
  local lines, start, lastBreak, depth, at = {}, 1, nil, 0, 1
  while at <= #formula do
    local sign = formula:match('^\\%a+', at) or formula:match('^\\.', at) or formula:sub(at, at)
    if sign == '\\begin' or sign == '\\left' or sign:match('^[{(%[]$') then depth = depth + 1 end
    if sign == '\\end' or sign == '\\right' or sign:match('^[})%]]$') then depth = depth - 1 end
    if sign == '\\left' or sign == '\\right' then sign = formula:match('^\\%a+%s*\\?.', at) end
    if depth == 0 and BREAKS[sign] and widthOf(formula:sub(start, at - 1)) > LINE / 4 then
      if lastBreak and widthOf(formula:sub(start, at - 1)) > LINE then
        table.insert(lines, formula:sub(start, lastBreak - 1))
        start = lastBreak
      end
      lastBreak = at
    end
    at = at + #sign
  end
  if lastBreak and lastBreak > start and widthOf(formula:sub(start)) > LINE then
    table.insert(lines, formula:sub(start, lastBreak - 1))
    start = lastBreak
  end
  table.insert(lines, formula:sub(start))
  return lines
end

-- Whoever typesets the file would have texts of his own disk in it, by these or by names that are put together. Others
-- would run what a link names.
local READING = {
  'input', 'include', 'file', '^read', 'write', '^openin', '^openout', 'csname', 'catcode', 'scantokens', 'special',
  'lua', 'primitive', '^makeat', '^expl', '^usename', '^pdf'
}

local function actsOutside(formula)
  if formula:find('^^', 1, true) then return true end
  local names = formula:gsub('\\begin%s*{(%a+%*?)}', '\\%1 ')
  if (names .. ' '):find('\\begin%A') then return true end
  for name, address in names:gmatch('\\(%a+)%s*{([^{}]*)') do
    if (name == 'href' or name == 'url') and isNoLink(address) then return true end
  end
  for name in names:gmatch('\\(%a+)') do
    for _, pattern in ipairs(READING) do
      if name:lower():find(pattern) then return true end
    end
  end
  return false
end

local function Math(formula)
  if FORMAT == 'latex' and actsOutside(formula.text) then return pandoc.Code(formula.text) end
  if FORMAT ~= 'docx' and FORMAT ~= 'odt' and FORMAT ~= 'epub3' then return nil end
  local text = formula.text
    :gsub('\\begin%s*{equation%*?}(.*)\\end%s*{equation%*?}', '%1')
    :gsub('{dcases}', '{cases}')
    :gsub('\\textcolor%s*%b{}', '')
    :gsub('\\color%s*%b{}', '')
    :gsub('\\(%a+)', COMMANDS)
    -- They leave the number out that a formula has been given.
    :gsub('\\tag(%*?)%s*{([^{}]*)}', function(star, number)
      -- Some keep no other room.
      return '\\qquad\\text{\u{A0}\u{A0}\u{A0}' .. (star == '*' and number or '(' .. number .. ')') .. '}'
    end)
  local lines = FORMAT == 'epub3' and { text } or breakLines(text)
  if formula.mathtype == 'DisplayMath' then
    formula.text = #lines == 1 and text or '\\begin{array}{l}' .. table.concat(lines, ' \\\\ ') .. '\\end{array}'
    return formula
  end
  local parts = {}
  for at, line in ipairs(lines) do
    if at > 1 then table.insert(parts, pandoc.Space()) end
    table.insert(parts, pandoc.Math('InlineMath', line))
  end
  return parts
end

-- The others know no keys, or HTML.
if FORMAT == 'docx' then
  function FORMATS.kbd(content)
    return pandoc.Span(content, pandoc.Attr('', {}, { ['custom-style'] = 'HTML Keyboard' }))
  end
end

local function Link(link)
  -- Most formats have names for places, and none for links.
  local name = link.identifier
  if name ~= '' then
    link.identifier = ''
    return pandoc.Span({ Link(link) or link }, pandoc.Attr(name))
  end
  if isNoLink(link.target) then return pandoc.Span(link.content) end
  if FORMAT ~= 'docx' or link.title == '' then return nil end
  -- Word shows the title, but pandoc leaves it out. Whoever finishes the file finds it here.
  local mark = '<w:bookmarkStart w:id="0" w:name="_title_' .. toHex(link.title) .. '"/>'
  table.insert(link.content, 1, pandoc.RawInline('openxml', mark))
  return link
end

function FORMATS.a(content, tag)
  local read = readHtml(tag .. '</a>')[1]
  local link = read and read.content[1] or pandoc.Span({})
  link.content = content
  return link.t == 'Link' and Link(link) or link
end

-- Links lead to a heading by its own name or by its words, and a note is none of them.
local headings = {}
local function Header(heading)
  local name = heading.identifier
  if name == '' then
    local words = pandoc.utils.stringify(heading):gsub('%p', '\\%0')
    local read = pandoc.read('# ' .. words, 'markdown+gfm_auto_identifiers').blocks[1]
    name = read and read.identifier or name
  end
  local unique, count = name, 0
  while name ~= '' and headings[unique] do
    count = count + 1
    unique = name .. '-' .. count
  end
  headings[unique] = true
  heading.identifier = unique
  return heading
end

local NOTE_MARK = '\u{FDD0}(%d+)\u{FDD1}'
local notes, sharedNotes = 0, {}

-- The notes of an OpenDocument hold no table: readers leave it out. Its rows are lines there.
local function toLines(cells)
  local simple = pandoc.utils.to_simple_table(cells)
  local lines = pandoc.List()
  for _, row in ipairs({ simple.headers, table.unpack(simple.rows) }) do
    local line = pandoc.List()
    for at, cell in ipairs(row) do
      if at > 1 then line:extend({ pandoc.Str(','), pandoc.Space() }) end
      line:extend(pandoc.utils.blocks_to_inlines(cell))
    end
    if #line > 0 then lines:insert(pandoc.Para(line)) end
  end
  return lines
end

-- The later references to a note name the number of the first.
local function Note(note)
  if FORMAT == 'odt' and PANDOC_VERSION >= '2.17' then
    note.content = pandoc.walk_block(pandoc.Div(note.content), { Table = toLines }).content
    return note
  end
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
    local question = '<w:instrText xml:space="preserve"> NOTEREF _note_' .. key .. ' \\f \\h </w:instrText>'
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

-- Word processors have no place for the language of code. A hidden bookmark tells it when the document is read back.
local codes = 0
local function nameLanguage(code)
  if FORMAT ~= 'docx' and FORMAT ~= 'odt' then return code end
  codes = codes + 1
  local language = toHex((code.classes[1] or ''):sub(1, 12))
  if FORMAT == 'odt' then
    local mark = '<text:bookmark text:name="_code_%d_%s"/>'
    return { pandoc.RawBlock('opendocument', mark:format(codes, language)), code }
  end
  local id = 900000 + codes
  local start = '<w:bookmarkStart w:id="%d" w:name="_code_%d_%s"/><w:bookmarkEnd w:id="%d"/>'
  return { pandoc.RawBlock('openxml', start:format(id, codes, language, id)), code }
end

local function CodeBlock(code)
  local source = code.text:match('^%s*(.-)%s*$')
  local diagram = DIAGRAMS[pandoc.utils.sha1((code.classes[1] or '') .. '\n' .. source)]
  return diagram and pandoc.Para({ show(pandoc.Image({}, ''), diagram) }) or nameLanguage(code)
end

-- An item of an OpenDocument holds no table: readers leave it out. It stands between two parts of the list.
local function liftTables(list, make)
  if FORMAT ~= 'odt' then return nil end
  local done, items, count = pandoc.List(), pandoc.List(), 0
  local function endList()
    if #items > 0 then done:insert(make(items, count)) end
    count = count + #items
    items = pandoc.List()
  end
  for _, item in ipairs(list.content) do
    local kept, isLifted = pandoc.List(), false
    for _, block in ipairs(item) do
      if block.t == 'Table' and not isLifted then
        items:insert(kept)
        endList()
        isLifted = true
      end
      if isLifted then done:insert(block) else kept:insert(block) end
    end
    if not isLifted then items:insert(kept) end
  end
  endList()
  return done
end

local function BulletList(list)
  return liftTables(list, pandoc.BulletList)
end

local function OrderedList(list)
  if list.style == 'DefaultStyle' then list.style = 'Decimal' end
  return liftTables(list, function(items, count)
    local attributes = pandoc.ListAttributes(list.start + count, list.style, list.delimiter)
    -- A list within another would look like whatever came before it, code for instance.
    return pandoc.Div({ pandoc.OrderedList(items, attributes) })
  end) or list
end

-- Brackets at its ends would turn to the other side, and numbers would change their places.
local function Code(code)
  if not RIGHT_TO_LEFT or FORMAT ~= 'docx' and FORMAT ~= 'odt' then return nil end
  code.text = '\u{200E}' .. code.text .. '\u{200E}'
  return code
end

local function Span(span)
  return span.classes[1] == 'mark' and mark(span.content) or nil
end

local PAGE_BREAKS = {
  docx = { 'openxml', '<w:p><w:r><w:br w:type="page"/></w:r></w:p>' },
  odt = { 'opendocument', '<text:p text:style-name="PageBreak"/>' },
  rtf = { 'rtf', '\\page' },
  latex = { 'latex', '\\newpage' }
}

local function Div(div)
  local format = PAGE_BREAKS[FORMAT]
  local edge = (div.attributes.style or ''):gsub('page%-break', 'break'):match('break%-(%a+):%s*%a+')
  local isBreak = edge and not div.attributes.style:match('avoid') and not div.attributes.style:match('auto')
  if not format or not isBreak or edge == 'inside' then return nil end
  local at = edge == 'before' and 1 or #div.content + 1
  table.insert(div.content, at, pandoc.RawBlock(format[1], format[2]))
  return div.content
end

local function isPlain(inlines)
  for _, inline in ipairs(inlines) do
    local kind = inline.t
    if kind == 'RawInline' or kind == 'LineBreak' then return false end
  end
  return true
end

local function Inlines(inlines)
  -- Most are, and to hand them back costs more than to look.
  if isPlain(inlines) then return nil end
  local done, starts, last = {}, {}, nil
  for _, inline in ipairs(inlines) do
    local kind = inline.t
    local html = kind == 'RawInline' and inline.format == 'html' and inline.text:gsub('^</?%a+', string.lower) or ''
    local opened, closed = html:match('^<(%a+)[%s>]'), html:match('^</(%a+)%s*>$')
    if opened and FORMATS[opened] then
      starts[opened] = { at = #done + 1, tag = html }
    elseif closed and starts[closed] then
      local start = starts[closed]
      local content = table.move(done, start.at, #done, 1, {})
      for at = #done, start.at, -1 do done[at] = nil end
      table.insert(done, FORMATS[closed](content, start.tag))
      starts[closed] = nil
    elseif html:match('^<img[%s/]') or html:match('^<br') then
      for _, block in ipairs(readHtml(html)) do
        for _, read in ipairs(block.content) do table.insert(done, read) end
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
