/*
 * Checks that the projection adds what the chosen characters bring to what the node already has,
 * and compares the sums with the limits. The cases share one context, in which eight of nine
 * pictures are taken.
 */
import { expect, test } from 'vitest'
import { createPendingAssetCard } from '#interface-rules/world-assets/index'
import { projectReferences, type ReferenceSelectionContext } from './reference-counts'

const voice = { id: 'voice', name: 'Low', source: 'uploaded', sampleBlobHash: `sha256:${'a'.repeat(64)}` }
const character = (id: string, previewBlobHash: string | null, voiceProfile = {}) => ({
  ...createPendingAssetCard({ worldId: 'harbour', kind: 'character', name: id, description: '', voiceProfile }),
  id,
  previewBlobHash,
})
/**
 * A null total means no limit, so a total of 10 passes.
 */
const context: ReferenceSelectionContext = {
  targetWindowId: 'video',
  modelLabel: 'Model',
  existingCounts: { total: 8, image: 8, video: 0, audio: 0 },
  limits: { total: null, image: 9, video: 0, audio: 3 },
  speakingCharacterIds: ['ann', 'ben'],
}

// One picture gives 8 + 1 = 9, which still fits the limit of 9; two give 10, which does not. In
// the second case 'ben' speaks but has no recording, and 'cy' has one but does not speak.
test.for([
  { name: 'a speaker brings a picture and a voice', assets: [character('ann', 'a', voice)], image: 9, audio: 1, exceedsLimit: false },
  {
    name: 'no voice for the silent, nor without a recording',
    assets: [character('ben', null), character('cy', null, voice)],
    image: 8,
    audio: 0,
    exceedsLimit: false,
  },
  { name: 'one picture too many', assets: [character('ben', 'b'), character('cy', 'c')], image: 10, audio: 0, exceedsLimit: true },
])('$name', ({ assets, image, audio, exceedsLimit }) => {
  expect(projectReferences(assets, context)).toEqual({ projectedCounts: { total: image + audio, image, video: 0, audio }, exceedsLimit })
})
