import { expect, test } from 'vitest'
import type { GeneratedScript } from '../../production/generated-script'
import { createSampleAsset } from '../assets/sample-assets'
import { createAssetMentionRef } from '../mentions/script-asset-mentions'
import { createSampleScript, createSampleShot } from '../sample-scripts'
import { editScript } from './storyboard-edits'

const nora = createSampleAsset({ id: 'nora', kind: 'character', name: 'Nora' })
const coat = createSampleAsset({ id: 'coat', kind: 'character', name: 'Nora (yellow coat)' })
const pier = createSampleAsset({ id: 'pier', kind: 'scene', name: 'Pier' })

/** With a model's prompts, which mention whom the storyboard knew. */
function film(...frames: string[]): GeneratedScript {
  const shots = frames.map((frame, at) => {
    const requiredAssetNames = [frame.includes(coat.name) ? coat.name : 'Nora', 'Pier']
    const finalPromptMentionRefs = [frame.includes(coat.name) ? coat : nora, pier].map(createAssetMentionRef)
    const prompt = { finalPrompt: frame, finalPromptSource: 'optimized', finalPromptStatus: 'ready', finalPromptMentionRefs } as const
    return createSampleShot({ index: at + 1, visualDescription: frame, requiredAssetNames, ...prompt })
  })
  return createSampleScript(shots, { characters: [nora, coat], scenes: [pier] })
}

const tell = ({ shots }: GeneratedScript) =>
  shots.map(({ finalPromptStatus, referencedAssetIds }) => [finalPromptStatus, referencedAssetIds])

test('whoever joins the assets is sent with the shots that name them, and only their prompts are out of date', () => {
  const script = film('Nora waits with Oswin.', 'Nora waits.', 'Nora looks up at the Lighthouse.')
  const oswin = createSampleAsset({ id: 'oswin', kind: 'character', name: 'Oswin' })
  const lighthouse = createSampleAsset({ id: 'lighthouse', kind: 'scene', name: 'Lighthouse' })
  const joined = editScript(script, (before) => ({
    ...before,
    characters: [...before.characters, oswin],
    scenes: [...before.scenes, lighthouse],
  }))
  const others = ['ready', ['nora', 'pier']]
  expect(tell(joined)).toEqual([['stale', ['nora', 'pier', 'oswin']], others, others])
})

test('whose look leaves the assets is there in the usual one', () => {
  const script = film('Nora (yellow coat) waits.')
  const removed = editScript(script, (before) => ({
    ...before,
    characters: [nora],
    shots: before.shots.map((shot) => ({ ...shot, finalPromptMentionRefs: [createAssetMentionRef(pier)] })),
  }))
  expect(removed.shots[0]!.referencedAssetIds.toSorted()).toEqual(['nora', 'pier'])
})
