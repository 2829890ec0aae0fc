import { describe, expect, test } from 'vitest'
import {
  type AssetNameSources,
  isUsableAssetName,
  normalizeAssetCandidateName,
  normalizeAssetDescription,
  resolveDraftAssetName,
} from './asset-naming'

describe('an asset is called by', () => {
  const cases: (AssetNameSources & { title: string; expected: string | undefined })[] = [
    { title: 'its name without quotation marks', kind: 'character', name: ' “Old  Pike” ', expected: 'Old Pike' },
    {
      title: 'an alias when the name is a prompt',
      kind: 'prop',
      name: 'Create one brass lantern',
      aliases: ['Prop', 'Lantern'],
      expected: 'Lantern',
    },
    {
      title: 'the subject of the prompt in its name',
      kind: 'character',
      name: 'Character sheet of the Ferryman, clean background',
      expected: 'Ferryman',
    },
    { title: 'a label in its Chinese prompt', kind: 'character', imagePrompt: '角色：船夫，二十岁', expected: '船夫' },
    { title: 'the name that a text gives it', kind: 'prop', summary: 'a boat named Old Pike', expected: 'Old Pike' },
    {
      title: 'a later text when the first names nothing',
      kind: 'character',
      summary: 'named Character',
      sourceText: '人物: 船夫',
      expected: '船夫',
    },
    { title: 'the fallback as it is', kind: 'scene', name: '"', fallback: 'Scene', expected: 'Scene' },
    { title: 'nothing', kind: 'scene', name: 'scene_ref', expected: undefined },
  ]
  for (const { title, expected, ...sources } of cases) {
    test(title, () => expect(normalizeAssetCandidateName(sources)).toBe(expected))
  }
})

test('general words and long texts are no names', () => {
  expect(['Scene', '"scene"', 'Motion Board', 'n'.repeat(43)].filter((name) => isUsableAssetName(name, 'motion_board'))).toEqual([])
  expect(isUsableAssetName('n'.repeat(42), 'scene')).toBe(true)
})

test('a draft is named by its user, its source or its kind', () => {
  expect(resolveDraftAssetName('  Create  a storm ', 'Label', '', 'scene_ref', null)).toBe('Create a storm')
  expect(resolveDraftAssetName(' ', null, 'A well.', 'scene_ref', { assetName: 'Old Well' })).toBe('Old Well')
  expect(resolveDraftAssetName(null, undefined, null, 'prop_ref', { assetName: 7 })).toBe('Prop')
})

test('a long description is kept up to the end of a clause', () => {
  const yard = 'A small farmyard, enclosed by a rail fence of split chestnut rails, '.repeat(5)
  expect(normalizeAssetDescription(`${yard}and in the distance a green field`)).toBe(yard.slice(0, -2))
})
