/*
 * Checks in a browser how headings become link names and entries of a table of contents. The first
 * cases call the slug function alone; the later tests mount an editor from Markdown, type or click
 * in it, and compare what the live document then reports. Editors are unmounted after each test.
 */
import { afterEach, expect, it } from 'vitest'
import { userEvent } from 'vitest/browser'
import { mount, unmountAll } from '../../test/support/editor'
import { generateGithubSlug } from './toc'

afterEach(unmountAll)

// Spaces turn into hyphens before runs collapse: `- a --  b -` becomes `--a----b--`, then `-a-b-`.
it.each([
  ['My Section', 'my-section'],
  [' Hello, World! ', 'hello-world'],
  ['C++ & Rust', 'c-rust'],
  ['1.2 Intro_part', '12-intro_part'],
  ['- a --  b -', '-a-b-'],
  ['目录', ''],
])('%j is linked as %j', (text, slug) => {
  expect(generateGithubSlug(text)).toBe(slug)
})

it('lists the top-level headings under keys that outlast edits', async () => {
  const editor = mount('# **Bold** `text` #\n\n> ## quoted\n\nSame\n---\n\n### Same|\n\n# ')
  const { vorna } = editor
  const before = vorna.getTOC()
  expect(before.map(({ content, lvl, githubSlug }) => [content, lvl, githubSlug])).toEqual([
    ['Bold text', 1, 'bold-text'],
    ['Same', 2, 'same'],
    ['Same', 3, 'same'],
    ['', 1, ''],
  ])
  const keys = before.map(({ slug }) => slug)
  // Both "Same" headings share the link `same`, so only the key tells them apart.
  expect(new Set(keys).size).toBe(4)
  await editor.press(' more')
  expect(vorna.getTOC()[2]).toEqual({ content: 'Same more', lvl: 3, slug: keys[2], githubSlug: 'same-more' })
})

it('names the heading whose link was asked for', async () => {
  const editor = mount('text|\n\n## Über uns!\n\n> # Über [uns](a)![b](c)[^1]', { footnote: true })
  const { vorna } = editor
  const asked: string[] = []
  const anchors: string[] = []
  vorna.on('heading-copy-link', ({ key, anchor }) => {
    asked.push(key)
    anchors.push(anchor)
  })
  const link = vorna.domNode.querySelector<HTMLElement>('.vn-copy-header-link')
  if (!link?.parentElement) throw new Error('The heading has no link')
  // It is there for the mouse once that is over the heading.
  await userEvent.hover(link.parentElement)
  await userEvent.click(link)
  expect(document.activeElement).toBe(vorna.domNode)
  link.focus()
  await userEvent.keyboard('{Enter} a')
  const [heading] = vorna.getTOC()
  // One request from the click, then one each from Enter and space on the focused link.
  expect(asked).toEqual([heading?.slug, heading?.slug, heading?.slug])
  // Other keys write on in the text.
  expect(editor.markdown).toContain('texta\n\n')
  vorna.domNode.querySelectorAll<HTMLElement>('.vn-copy-header-link')[1]?.click()
  // Index 2 is the space press, index 3 the quoted heading: absent from the table, yet numbered as
  // a duplicate. Unlike `githubSlug`, anchors keep the `ü`.
  expect(anchors.slice(2)).toEqual(['über-uns', 'über-uns-1'])
  for (const anchor of anchors) expect(vorna.findAnchor(anchor)?.text).toContain('Über')
})
