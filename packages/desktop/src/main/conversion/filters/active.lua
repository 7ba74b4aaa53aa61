-- What does something, and not only says it, stays behind.

local function isScript(address)
  return address:gsub('[%c%s]', ''):lower():match('^%a*script:') ~= nil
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
    local acts = attributes:match('[%s/"\']on%a+%s*=') or attributes:gsub('[%c%s]', ''):match('["\'=]%a*script:')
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
