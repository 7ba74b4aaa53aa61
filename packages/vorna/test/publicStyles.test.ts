/*
 * Checks each matched link against the installed package: the version in its `package.json` and
 * the SHA-384 of the file's bytes must be those in the link.
 */
import { createHash } from 'node:crypto'
import { readFileSync } from 'node:fs'
import { expect, test } from 'vitest'
import { CDN_STYLESHEET_LINKS } from '../src/state/publicStyles'

test('links to public copies of the style sheets that are installed', () => {
  const links = [...CDN_STYLESHEET_LINKS.matchAll(/npm\/([^@]+)@([^/]+)\/([^"]+)" integrity="sha384-([^"]+)"/g)]
  // Without matches the loop would check nothing and pass.
  expect(links).toHaveLength(3)
  for (const [, name, version, file, hash] of links) {
    const folder = new URL(`../../../node_modules/${name}/`, import.meta.url)
    expect(JSON.parse(readFileSync(new URL('package.json', folder), 'utf8'))).toMatchObject({ version })
    expect(
      createHash('sha384')
        .update(readFileSync(new URL(file ?? '', folder)))
        .digest('base64'),
    ).toBe(hash)
  }
})
