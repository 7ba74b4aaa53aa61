-- Some formats take HTML as it is written. What does something there, or brings other files along, stays behind.

-- A book has none of the files beside the document.
local function isNoLink(address)
  local bare = address:gsub('[%c%s]', ''):lower()
  local scheme = bare:match('^(%a[%w+.-]+):')
  if scheme then return not LINK_SCHEMES[scheme] end
  return FORMAT == 'epub3' and not bare:match('^#')
end

local function setOf(names)
  local set = {}
  for name in names:gmatch('%S+') do set[name] = true end
  return set
end

-- Pictures have been read by then, and drawings among them.
local KEPT = setOf([[
  a abbr address article aside b bdi bdo big blockquote br caption center cite code col colgroup dd del details dfn div dl
  dt em figcaption figure font footer h1 h2 h3 h4 h5 h6 header hr i ins kbd li main mark nav ol p pre q rp rt ruby s samp
  section small span strike strong sub summary sup table tbody td tfoot th thead time tr tt u ul var wbr
]])
-- What these hold is no text either.
local DROPPED = setOf('script style iframe template textarea')
local ATTRIBUTES = setOf([[
  class id title lang xml:lang dir name role epub:type href style
  width height colspan rowspan span scope headers start type value reversed open datetime border cellpadding cellspacing
  bgcolor color size face
]])

-- Pandoc would fetch what a frame shows, even where it may read nothing else.
local function readHtml(html)
  return pandoc.read((html:gsub('<(/?)[iI][fF][rR][aA][mM][eE]', '<%1span')), 'html-auto_identifiers').blocks
end

local function readCodes(text)
  local function read(base)
    return function(code) return utf8.char(math.min(tonumber(code, base), 0x7f)) end
  end
  local names = { ['&colon;'] = ':', ['&tab;'] = '', ['&newline;'] = '', ['&lpar;'] = '(', ['&bsol;'] = '\\' }
  return (text:lower():gsub('&#x0*(%x%x?%x?%x?);?', read(16)):gsub('&#0*(%d%d?%d?%d?);?', read(10)):gsub('&%a+;', names))
end

local function isKept(tag, name, value)
  if not ATTRIBUTES[name] then return false end
  local read = readCodes(value)
  if name == 'href' then return tag == 'a' and not isNoLink(read) end
  local others = read:gsub('url%(%s*["\']?#', '')
  return not others:match('url%(') and not others:match('image%-set%(')
    -- Nothing lies over the rest of a book.
    and not (name == 'style' and (others:match('\\') or others:match('position:%s*[fas]')))
end

-- Where the value begins, and what follows it. It may hold whatever ends a tag elsewhere.
local function readValue(text, at)
  local start = text:match('^%s*=%s*()', at)
  if not start then return '', at end
  local quote = text:match('^["\']', start)
  if not quote then return text:match('^([^%s>]*)()', start) end
  local stop = text:find(quote, start + 1, true) or #text + 1
  return text:sub(start + 1, stop - 1), stop + 1
end

-- What books know as a style only.
local STYLES = { align = 'text-align: ', valign = 'vertical-align: ' }

-- What is left of a tag's attributes, and where the tag ends.
local function readAttributes(tag, text, at)
  local kept = ''
  while true do
    local name, next = text:match('^[%s/]*([^%s/>=]+)()', at)
    if not name then break end
    local value
    name = name:lower()
    value, at = readValue(text, next)
    local style = STYLES[name]
    if style then name, value = 'style', style .. value end
    -- Of an empty value pandoc leaves only the name, and books know no such attribute.
    if value == '' and (name == 'open' or name == 'reversed') then value = name end
    if value ~= '' and isKept(tag, name, value) then
      kept = kept .. ' ' .. name .. '="' .. value:gsub('["<>]', { ['"'] = '&quot;', ['<'] = '&lt;', ['>'] = '&gt;' }) .. '"'
    end
  end
  -- No name stands there twice.
  for _ = 1, 2 do kept = kept:gsub(' style="([^"]*)"(.*) style="([^"]*)"', ' style="%1; %3"%2') end
  local isEmpty, stop = text:match('^%s*=*%s*(/?)%s*>?()', at)
  return kept .. (isEmpty == '/' and ' /' or ''), stop
end

local function cleanTags(raw)
  if raw.format ~= 'html' or not KNOWS_HTML then return nil end
  local text, done, at = raw.text, '', 1
  if DROPPED[(text:match('^%s*<(%a+)') or ''):lower()] then return {} end
  while true do
    local start = text:find('<', at, true)
    if not start then break end
    done = done .. text:sub(at, start - 1)
    local slash, tag, next = text:match('^<(/?)(%a[%w:-]*)()', start)
    if tag then
      -- Books tell capitals apart.
      tag = tag:lower()
      local attributes
      attributes, at = readAttributes(tag, text, next)
      if KEPT[tag] then done = done .. '<' .. slash .. tag .. attributes .. '>' end
    elseif text:match('^<!%-%-', start) then
      at = (select(2, text:find('-->', start, true)) or #text) + 1
    else
      done, at = done .. '&lt;', start + 1
    end
  end
  raw.text = done .. text:sub(at)
  return raw
end

local EMPTY = setOf('br hr img wbr col area')

-- A reader of books shows nothing of a chapter in which a tag has no partner. Tells how many are open behind each part.
local function pairTags(parts, write)
  local open, depths, hasTags = {}, {}, false
  -- Without an end, a paragraph ends at the next block, and would hold the rest of the book here.
  local paragraphs = 0
  for _, part in ipairs(parts) do
    if part.t:match('^Raw') then paragraphs = paragraphs + select(2, part.text:gsub('</p>', '')) end
  end
  local function endFrom(start)
    local ends = ''
    while #open >= start do ends = ends .. '</' .. table.remove(open) .. '>' end
    return ends
  end
  for at, part in ipairs(parts) do
    if part.t:match('^Raw') and part.format == 'html' then
      hasTags = true
      part.text = part.text:gsub('<(/?)(%a[%w:-]*)([^<>]*)>', function(slash, tag, rest)
        if EMPTY[tag] then return slash == '' and '<' .. tag .. rest:gsub('%s*/$', '') .. ' />' or '' end
        if rest:match('/$') then return nil end
        if slash == '' then
          if tag == 'p' then paragraphs = paragraphs - 1 end
          if tag == 'p' and paragraphs < 0 then return '' end
          table.insert(open, tag)
          return nil
        end
        local start = #open
        while start > 0 and open[start] ~= tag do start = start - 1 end
        return start > 0 and endFrom(start) or ''
      end)
      parts[at] = part
    end
    depths[at] = #open
  end
  if #open > 0 then parts:insert(write('html', endFrom(1))) end
  return hasTags and parts or nil, depths
end

local isHeading = function(block) return block.t == 'Header' end

-- Each heading of a book begins a section. One between two tags would end behind them, unless a box holds it.
local function pairBlocks(blocks)
  local paired, depths = pairTags(blocks, pandoc.RawBlock)
  if not paired or FORMAT ~= 'epub3' then return paired end
  local done, held = pandoc.List(), pandoc.List()
  for at, block in ipairs(paired) do
    local isWithin = block.t ~= 'RawBlock' and depths[at] > 0
    if isWithin then held:insert(block) end
    if #held > 0 and (not isWithin or at == #paired) then
      local hasHeading = held:find_if(isHeading)
      -- A box that begins with a heading would be a section itself, and end the one around both tags.
      if hasHeading then held:insert(1, pandoc.RawBlock('html', '')) end
      done:extend(hasHeading and { pandoc.Div(held) } or held)
      held = pandoc.List()
    end
    if not isWithin then done:insert(block) end
  end
  return done
end

local function cleanAttributes(element)
  local dropped, given = {}, element.attributes
  if given.align then given.style = STYLES.align .. given.align .. '; ' .. (given.style or '') end
  for name, value in pairs(element.attributes) do
    if not isKept('', name:lower(), value) then table.insert(dropped, name) end
  end
  for _, name in ipairs(dropped) do element.attributes[name] = nil end
  return element
end
