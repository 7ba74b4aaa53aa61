-- What pandoc reads of another format, as the editor writes it: pictures come along with the text, since nothing else of
-- the file does, and what only machines read stays behind.

local DIGITS = 'ABCDEFGHIJKLMNOPQRSTUVWXYZabcdefghijklmnopqrstuvwxyz0123456789+/'
-- Twelve bits at a time: photos have millions of them.
local PAIRS = {}
for high = 1, 64 do
  for low = 1, 64 do PAIRS[#PAIRS + 1] = DIGITS:sub(high, high) .. DIGITS:sub(low, low) end
end

local function toBase64(data)
  local parts = {}
  for at = 1, #data, 3 do
    local first, second, third = data:byte(at, at + 2)
    local bits = first << 16 | (second or 0) << 8 | (third or 0)
    parts[#parts + 1] = PAIRS[(bits >> 12) + 1]
    parts[#parts + 1] = PAIRS[(bits & 4095) + 1]
  end
  local missing = -#data % 3
  return table.concat(parts):sub(1, -1 - missing) .. ('='):rep(missing)
end

function Image(image)
  local type, data = pandoc.mediabag.lookup(image.src)
  if data then
    image.src = 'data:' .. type .. ';base64,' .. toBase64(data)
  elseif not image.src:match('^%a[%w+.-]*:') and pandoc.path.is_relative(image.src) then
    -- The new document has no folder yet.
    image.src = pandoc.path.join({ pandoc.path.directory(PANDOC_STATE.input_files[1]), image.src })
  end
  image.attr = pandoc.Attr()
  return image
end

local TAGS = { mark = 'mark', underline = 'u' }
function Span(span)
  local tag = TAGS[span.classes[1]]
  if not tag then return span.content end
  table.insert(span.content, 1, pandoc.RawInline('html', '<' .. tag .. '>'))
  table.insert(span.content, pandoc.RawInline('html', '</' .. tag .. '>'))
  return span.content
end

function Div(div)
  return div.content
end

local MACHINE_KEYS = { 'generator', 'identifier', 'viewport' }
function Meta(meta)
  for _, key in ipairs(MACHINE_KEYS) do meta[key] = nil end
  for key, value in pairs(meta) do
    if pandoc.utils.stringify(value) == '' then meta[key] = nil end
  end
  return meta
end
