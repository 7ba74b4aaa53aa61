-- Pictures as the format can show them, as large as in the window where the sheet has room.

local HAS_SHEETS = FORMAT == 'docx' or FORMAT == 'odt' or FORMAT == 'rtf'
local KNOWS_HTML = FORMAT == 'epub3' or FORMAT == 'mediawiki'
-- Of a sheet's text, in pixels and in letters.
local ROOM = { width = 576, height = 768, letters = 68 }

-- Width and height, where the file begins with them.
local function sizeOf(data)
  if data:sub(2, 4) == 'PNG' and #data >= 24 then return string.unpack('>I4I4', data, 17) end
  if data:sub(1, 4) == 'GIF8' and #data >= 10 then return string.unpack('<I2I2', data, 7) end
  if data:sub(1, 2) ~= '\xff\xd8' then return nil end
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
  '^\x89PNG', '^\xff\xd8', '^GIF8', '^RIFF....WEBP', '^....ftyp[ahm][vei]', '^BM........', '^\0\0\1\0',
  '^II%*\0', '^MM\0%*', '^\xd7\xcd\xc6\x9a', '^\1\0\0\0' .. ('.'):rep(36) .. ' EMF'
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
  if KNOWS_HTML or data:match('^\x89PNG') or data:match('^\xff\xd8') then return true end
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
    io.stderr:write('Could not fetch resource ' .. address .. ': image is not whole\n')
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

function Image(image)
  local address = image.src
  local isFile = not address:match('^data:')
  -- Most formats that name their pictures can name those of the web.
  if isFile and FOLDER and FORMAT ~= 'latex' and address:match('^%a[%w+.-]+:') then return image end
  local isThere, type, data = pcall(pandoc.mediabag.fetch, address)
  if not isThere or not data then return image end
  if isFile and not isPicture(data) then
    io.stderr:write('Could not fetch resource ' .. address .. ': image is not one\n')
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
