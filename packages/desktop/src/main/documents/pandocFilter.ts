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
 * keeps its look in formats that know no HTML, code and formulas in cells show no backslash that only keeps a bar from
 * ending the cell, and diagrams come as the pictures that were drawn of them.
 */
export function pandocFilter(diagrams: ExportRequest['diagrams'] = [], folder?: PictureFolder): string {
  const entries = diagrams.map(({ type, source, address, width }) => {
    const size = width ? `{ width = '${width}px' }` : '{}'
    return `  [${quote(`${type}\n${source.trim()}`)}] = { ${quote(address)}, ${size} },\n`
  })
  const pictures = folder
    ? `{ path = ${quote(folder.path)}, name = ${quote(folder.name)}, isElsewhere = ${folder.isElsewhere} }`
    : 'nil'
  return `local DIAGRAMS = {\n${entries.join('')}}\nlocal FOLDER = ${pictures}\n${FILTER}`
}

const FILTER = `
local FORMATS = {
  u = pandoc.Underline,
  sub = pandoc.Subscript,
  sup = pandoc.Superscript,
  mark = function(content) return pandoc.Span(content, pandoc.Attr('', { 'mark' })) end
}

function Image(image)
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

function Table(cells)
  return pandoc.walk_block(cells, { Code = readBars, Math = readBars })
end

function Inlines(inlines)
  local done, starts = {}, {}
  for _, inline in ipairs(inlines) do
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
    else
      table.insert(done, inline)
    end
  end
  return done
end
`
