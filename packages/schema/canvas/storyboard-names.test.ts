import { expect, test } from 'vitest'
import { createSampleAsset } from '../scripts/assets/sample-assets'
import { createSampleScript, createSampleShot } from '../scripts/sample-scripts'
import { createSampleDocument, createSampleWindow } from './sample-canvas'
import { renameInStoryboard } from './storyboard-names'

test('a name that is taken back gives back also what a shot said with another take', () => {
  const props = [createSampleAsset({ id: 'satchel', kind: 'prop', name: 'satchel' })]
  const words = { visualDescription: 'A paper bag beside the satchel.', finalPrompt: 'A bag, then the @satchel.' }
  const clip = { sourceScriptWindowId: 'script', shotsOfTakes: { take: words } }
  const document = createSampleDocument([
    createSampleWindow({ id: 'script', type: 'script', data: { script: createSampleScript([createSampleShot({ index: 1 })], { props }) } }),
    createSampleWindow({ id: 'clip', type: 'video-generation', data: clip }),
  ])
  const rename = (canvas: typeof document, name: string) => renameInStoryboard(canvas, 'script', new Map([['satchel', name]]))
  expect(rename(document, 'bag').windows[1]!.data.shotsOfTakes).toMatchObject({ take: { finalPrompt: 'A bag, then the @bag.' } })
  expect(rename(rename(document, 'bag'), 'satchel').windows[1]!.data).toMatchObject(clip)
})
