import { expect, test } from 'vitest'
import { buildAssetDescriptionOrganizerPrompt, normalizeAssetDescriptionOrganization } from './asset-organizer'

test('the request holds the whole setting up to its limit', () => {
  const request = { kind: 'prop', name: ' Lantern ', description: ` ${'brass '.repeat(3000)}`, locale: 'en' } as const
  const [language, kind, name, , , setting = '', , , ...skeleton] = buildAssetDescriptionOrganizerPrompt(request).split('\n')
  expect([language, kind, name]).toEqual(['Output language: English.', 'Asset kind: prop.', 'Asset name: Lantern.'])
  expect(setting).toHaveLength(11_999)
  expect(Object.keys(JSON.parse(skeleton.join('')))).toEqual(['visualDescription', 'imagePrompt'])
})

test('the answer keeps only what the asset is', () => {
  const answer = { visual_description: ' 船夫，\n灰袍 ', imagePrompt: '角色设定图：人类男性，灰袍，纯白背景' }
  expect(normalizeAssetDescriptionOrganization(answer, { kind: 'character' })).toEqual({
    visualDescription: '船夫， 灰袍',
    imagePrompt: '人类男性，灰袍',
  })
})

test('an answer without usable fields is refused', () => {
  const check = (imagePrompt: unknown) => () =>
    normalizeAssetDescriptionOrganization({ visualDescription: '灰袍', imagePrompt }, { kind: 'character' })
  expect(check(' ')).toThrow('Asset description organizer returned incomplete fields.')
  expect(check('纯白背景')).toThrow('Asset description organizer returned an unusable image prompt.')
})
