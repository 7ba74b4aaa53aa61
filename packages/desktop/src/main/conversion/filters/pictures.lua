-- Pictures come from whoever runs this, who knows which may go along: pandoc would fetch whatever their addresses say.

local HAS_SHEETS = FORMAT == 'docx' or FORMAT == 'odt' or FORMAT == 'rtf'
local KNOWS_HTML = FORMAT == 'epub3' or FORMAT == 'mediawiki'
-- Of a sheet's text, in pixels and in letters. Where the fonts of Word are missing, others are wider.
local ROOM = { width = 576, height = 768, letters = FORMAT == 'docx' and 57 or 68 }

-- As large as in the window, if the sheet has room for it.
local function fit(image, width, height)
  local given = image.attributes.width or ''
  if image.attributes.height or given:match('%%') or not width or width == 0 or height == 0 then return end
  local shown = math.min(tonumber(given:match('^[%d.]+')) or width, ROOM.width, ROOM.height * width / height)
  image.attributes.width = string.format('%.2fin', shown / 96)
  -- With both, pandoc has no need to unpack the picture.
  image.attributes.height = string.format('%.2fin', shown / 96 * height / width)
end

local isWaiting = false

-- Nil for what is no picture. At the first time nothing is known yet: the document says what has to be looked for.
local function find(address)
  local name = pandoc.utils.sha1(address)
  if PICTURES then return PICTURES[name] end
  isWaiting = true
  local file = assert(io.open(WANTED .. '/' .. name, 'wb'))
  file:write(address)
  file:close()
end

local shown = {}

local function show(image, picture)
  shown[picture.src] = true
  image.src = picture.src
  if not image.attributes.height then image.attributes.width = image.attributes.width or picture.shownWidth end
  if HAS_SHEETS then fit(image, picture.width, picture.height) end
  return image
end

local function toHex(text)
  return (text:gsub('.', function(char) return string.format('%02x', char:byte()) end))
end

local function Image(image)
  local picture = find(image.src)
  if not picture then return pandoc.Span(image.caption) end
  -- Nobody sees the words for a picture: what they refer to stands behind it.
  local caption = pandoc.List(image.caption)
  local notes = caption:filter(function(word) return word.t == 'Note' end)
  image.caption = caption:filter(function(word) return word.t ~= 'Note' end)
  local words = pandoc.utils.stringify(image.caption)
  local inlines = pandoc.List({ show(image, picture) }) .. notes
  if FORMAT == 'odt' and words .. image.title ~= '' then
    -- Pandoc leaves them out. Whoever finishes the file finds them here.
    local mark = '<text:bookmark text:name="_picture_' .. toHex(words .. '\n' .. image.title) .. '"/>'
    inlines:insert(1, pandoc.RawInline('opendocument', mark))
  end
  return inlines
end

-- Whatever a picture was made of on the way, none goes along that nobody has looked at.
local function keepShown(image)
  return not shown[image.src] and pandoc.Span(image.caption) or nil
end
