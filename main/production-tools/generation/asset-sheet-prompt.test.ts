import { expect, test } from 'vitest'
import type { SceneRecord } from '#schema/records/world'
import { readProseLanguage } from '#schema/text-language'
import { composeCanonicalWorldAssetPrompt } from './asset-sheet-prompt'

test.each([
  ['A round room of glass and brass', 'Cracked panes'],
  ['玻璃和黄铜的圆形房间', '有裂纹的窗格'],
])("what an agent adds to a sheet's prompt doesn't replace the World's description: %s", (visualDescription, added) => {
  const entity = { name: 'Lamp room', description: null, metadata: { visualDescription } } as unknown as SceneRecord
  const prompt = composeCanonicalWorldAssetPrompt('scene', entity, added)
  expect(prompt).toContain(visualDescription)
  expect(prompt).toContain(added)
  expect(readProseLanguage(prompt)).toBe(readProseLanguage(added))
})
