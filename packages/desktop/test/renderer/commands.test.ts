import './fakeBridge'
import { expect, it } from 'vitest'
import commands from '../../src/common/data/commands.json'
import { getEncodingName } from '../../src/renderer/src/commands/encodings'
import { COMMAND_KEY_MAP, getCommandDescriptionById } from '../../src/renderer/src/commands/labels'
import { acceleratorToTokens } from '../../src/renderer/src/util/accelerator'

it('names every command that can have a shortcut', () => {
  expect(Object.keys(COMMAND_KEY_MAP)).toHaveLength(127)
  for (const id of [...Object.keys(COMMAND_KEY_MAP), ...commands.map((command) => command.id)])
    expect(getCommandDescriptionById(id), id).not.toMatch(/\w\.\w/)
  expect(getCommandDescriptionById('file.close')).toBe(getCommandDescriptionById('file.close-tab'))
  expect(getCommandDescriptionById('made.up')).toBe('made.up')
})

it('writes shortcuts as the platform does', () => {
  const cases: Array<[accelerator: string, onMac: string, elsewhere: string]> = [
    ['CmdOrCtrl+Shift+P', '⌘ ⇧ P', 'Ctrl Shift P'],
    ['Command+Option+-', '⌘ ⌥ -', 'Command Alt -'],
    ['Command+=', '⌘ =', 'Command ='],
    ['Ctrl++', '⌃ +', 'Ctrl +'],
    ['F11', 'F11', 'F11'],
  ]
  for (const [accelerator, ...expected] of cases)
    expect([true, false].map((isOsx) => acceleratorToTokens(accelerator, isOsx).join(' '))).toEqual(expected)
})

it('names encodings, and those that it does not know by their key', () => {
  expect(getEncodingName({ encoding: 'utf8', isBom: true })).toBe('UTF-8 with BOM')
  expect(getEncodingName({ encoding: 'macintosh', isBom: false })).toBe('macintosh')
})
