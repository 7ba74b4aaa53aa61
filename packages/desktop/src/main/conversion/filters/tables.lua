-- Columns are as wide as their words need, and cells say what they say in the window.

local function readBars(inline)
  inline.text = inline.text:gsub('(\\+)|', function(escape) return escape:sub(1, #escape // 2) .. '|' end)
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

-- No short word breaks, and no number.
local SHORT = 8

-- In letters: the whole text of a cell, what of it should not be broken, its longest word, and the longest that never is.
local function measure(content, hasImages)
  local text = pandoc.utils.stringify(content)
  local whole, unbroken, kept = utf8.len(text) or #text, 1, 1
  for word in text:gmatch('%S+') do
    local letters = utf8.len(word) or #word
    unbroken = math.max(unbroken, letters)
    if letters <= SHORT or word:match('%d') and not word:match('%a') then kept = math.max(kept, letters) end
  end
  if hasImages then
    pandoc.walk_block(content, { Image = function(image)
      local letters = pixelsOf(image) * ROOM.letters / ROOM.width
      whole, unbroken = whole + letters, math.max(unbroken, letters)
    end })
  end
  -- A short text stays on one line.
  return whole, math.min(whole <= 12 and whole or unbroken, ROOM.letters / 4), math.min(unbroken, ROOM.letters / 4), math.min(kept, ROOM.letters / 4)
end

-- Letters of a sheet's text are this large. Long words break before they get smaller than the second, and nobody reads
-- what is smaller than the third.
local POINTS, SMALL_POINTS, LEAST_POINTS = 12, 5, 4

local function makeSmall(cell, points)
  if FORMAT == 'rtf' then
    for _, block in ipairs(cell.contents) do
      if block.t == 'Plain' or block.t == 'Para' then
        table.insert(block.content, 1, pandoc.RawInline('rtf', '\\fs' .. points * 2 .. ' '))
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
  for column = 1, #cells.colspecs do columns[column] = { whole = 1, unbroken = 1, word = 1, kept = 1 } end
  eachCell(cells, function(cell, index)
    local column = columns[index]
    local whole, unbroken, word, kept = measure(pandoc.Div(cell.contents), hasImages)
    column.whole, column.unbroken = math.max(column.whole, whole), math.max(column.unbroken, unbroken)
    column.word, column.kept = math.max(column.word, word), math.max(column.kept, kept)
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
  -- Where the smallest letters are too large, long words break, but no numbers.
  for most = ROOM.letters // 4, SHORT, -1 do
    if least <= ROOM.letters * POINTS / SMALL_POINTS then break end
    least = 0
    for _, column in ipairs(columns) do
      column.unbroken = math.max(math.min(column.unbroken, most), column.kept)
      least = least + column.unbroken + 2
    end
  end
  -- Many columns have room for their words only when these are smaller.
  local isSmall = least > ROOM.letters
  if isSmall and HAS_SHEETS then
    local points = math.max(math.floor(POINTS * ROOM.letters / least), LEAST_POINTS)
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

local function Table(cells)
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
  local smaller = pandoc.RawBlock('latex', '{\\scriptsize\\setlength{\\tabcolsep}{2pt}')
  return pandoc.Div({ smaller, cells, pandoc.RawBlock('latex', '}') })
end

-- The reader takes HTML apart, and these others do not know: text that is laid out already, tables, lists and headings.
local WHOLE = setOf('table ul ol dl blockquote h1 h2 h3 h4 h5 h6')
local function readBlocks(blocks)
  if PANDOC_VERSION < '2.17' then return nil end
  local done, start, depth, outer = pandoc.List(), 0, 0, nil
  for _, block in ipairs(blocks) do
    local tag = block.t == 'RawBlock' and block.format == 'html' and block.text:lower():match('^<(/?%a+%d?)[%s/>]')
    local isRead = tag == 'pre' or tag == 'hr'
    done:extend(isRead and readHtml(block.text) or { block })
    if depth == 0 and WHOLE[tag] and not KNOWS_HTML then outer, start = tag, #done end
    if tag and tag == outer then
      depth = depth + 1
    elseif depth > 0 and tag == '/' .. outer then
      depth = depth - 1
      if depth == 0 then
        local html = pandoc.write(pandoc.Pandoc({ table.unpack(done, start) }), 'html')
        while #done >= start do done:remove() end
        -- Pandoc knows no names of terms and cells.
        html = html:gsub('(<[dt][dht]%s[^<>]-id=("[^"]*")[^<>]*>)%s*', '%1<a id=%2></a>')
        done:extend(readHtml(html))
      end
    end
  end
  return done
end
