/*
 * Holds each exported locale against the English table; whatever else the index exports besides
 * `en` and `I18n` must be a locale too.
 */
import { expect, it } from 'vitest'
import * as engine from '.'

const { en, I18n: _, ...translated } = engine

it.each(Object.values(translated))('$name has every text, and leaves proper names alone', ({ resource }) => {
  expect(Object.keys(resource).sort()).toEqual(Object.keys(en.resource).sort())
  expect(Object.entries(resource).filter(([, text]) => !text || text !== text.trim())).toEqual([])
  expect([resource.Mermaid, resource.Plantuml]).toEqual(['Mermaid', 'Plantuml'])
})
