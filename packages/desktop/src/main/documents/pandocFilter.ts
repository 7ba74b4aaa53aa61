/**
 * What pandoc's reader leaves out: numbers stay numbers in nested lists, and what the editor writes as HTML within a
 * line keeps its look in formats that know no HTML.
 */
export const PANDOC_FILTER = `
local FORMATS = {
  u = pandoc.Underline,
  sub = pandoc.Subscript,
  sup = pandoc.Superscript,
  mark = function(content) return pandoc.Span(content, pandoc.Attr('', { 'mark' })) end
}

function OrderedList(list)
  if list.style == 'DefaultStyle' then list.style = 'Decimal' end
  return list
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
        for _, read in ipairs(block.content) do table.insert(done, read) end
      end
    else
      table.insert(done, inline)
    end
  end
  return done
end
`
