import { expect, test } from 'vitest'
import { getGeneratedScriptShotVisiblePrompt } from '#schema/prompts/writing/script-shot-prompt'
import { createSampleAsset } from '#schema/scripts/assets/sample-assets'
import { createSampleScript, createSampleShot } from '#schema/scripts/sample-scripts'
import { removeFromStoryboard } from './asset-edits'

test('an older prompt, which does not say who wrote it, keeps its words when all that it mentions leaves the storyboard', () => {
  const key = createSampleAsset({ id: 'key', kind: 'prop', name: 'Key' })
  const shot = createSampleShot({
    index: 1,
    finalPrompt: 'My own words about the @Key.',
    finalPromptSource: undefined,
    finalPromptStatus: 'ready',
    finalPromptMentionRefs: [{ id: 'script-asset:key', label: 'Key', source: 'script_asset', scriptAssetId: 'key' }],
  })
  const { shots } = removeFromStoryboard(createSampleScript([shot], { props: [key] }), new Set(['key']))
  expect(shots.map(getGeneratedScriptShotVisiblePrompt)).toEqual(['My own words about the Key.'])
})
