import { expect, test } from 'vitest'
import type { GeneratedScriptAsset } from '../../production/generated-script'
import { createSampleScript } from '../sample-scripts'
import { recognizePersons } from './known-persons'
import { createSampleAsset } from './sample-assets'

const named = (name: string, changes: Partial<GeneratedScriptAsset> = {}) => createSampleAsset({ id: name, name, ...changes })
const metAs = (name: string) => ({ worldMatch: { entityId: name, name, confidence: 1 } })

test.each([
  {
    now: 'a look is called by the bare name, which may be that of another one',
    cast: [named('Kenji·Luca', metAs('Kenji·Luca'))],
    known: [
      { id: 'Kenji', name: 'Kenji' },
      { id: 'Kenji·Luca', name: 'Kenji·Luca' },
    ],
    expected: { persona: 'Kenji', aliases: [] },
  },
  {
    now: 'a full name begins with the name of somebody else',
    cast: [
      named('安娜·卡列尼娜', { persona: '安娜·卡列尼娜', ...metAs('安娜·卡列尼娜') }),
      named('安娜·卡列尼娜·黑裙', { persona: '安娜·卡列尼娜' }),
    ],
    known: [
      { id: '安娜', name: '安娜' },
      { id: '安娜·卡列尼娜', name: '安娜·卡列尼娜' },
    ],
    expected: { persona: '安娜·卡列尼娜' },
  },
  {
    now: 'somebody goes by another name, which is that of a look, too',
    cast: [named('Nora Bell', { aliases: ['Nora'], ...metAs('Nora Bell') }), named('Nora·cloak', { persona: 'Nora' })],
    known: [{ id: 'Nora Bell', name: 'Nora Bell', names: new Set(['nora bell', 'nora']) }],
    expected: { persona: 'Nora Bell' },
  },
  {
    now: 'a title has passed on',
    cast: [named('Olaf', { aliases: ['the King'], ...metAs('Olaf') }), named('the King·crown', { persona: 'the King' })],
    known: [
      { id: 'Harald', name: 'Harald', names: new Set(['harald', 'the king']) },
      { id: 'Olaf', name: 'Olaf', names: new Set(['olaf']) },
    ],
    expected: { persona: 'the King' },
  },
])('$now', ({ cast, known, expected }) => {
  expect(recognizePersons(createSampleScript([], { characters: cast }), known).characters.at(-1)).toMatchObject(expected)
})
