import { expect, test } from 'vitest'
import type { GeneratedScriptMentionRef } from '../../production/generated-script'
import { createSampleAsset } from '../assets/sample-assets'
import { createSampleScript, createSampleShot } from '../sample-scripts'
import { attachSingleShotTimeline } from '../shots/timeline-segment'
import { deriveScriptShotReferencedAssetIds } from './referenced-assets'

const GROWN_UP = 'Nora·grown-up'
const people = [
  { name: GROWN_UP, aliases: ['Nora'], persona: 'Nora', promotedEntityId: 'grown-up' },
  { name: 'Nora·ghost', persona: 'Nora' },
  { name: 'Tom' },
]
const characters = people.map((person) => createSampleAsset({ id: person.name, kind: 'character', ...person }))
const choose = (label: string, entityId: string): GeneratedScriptMentionRef[] => [
  { id: entityId, label, source: 'world_asset', kind: 'character', entityId },
]
const CHILD = choose('Nora', 'child')

test.each([
  { picture: '@Nora waits for @Tom.', mentionRefs: [], shown: [GROWN_UP, 'Tom'] },
  { picture: '@Nora waits for @Tom.', mentionRefs: CHILD, shown: ['Tom'] },
  { picture: '＠Nora·child waits.', mentionRefs: choose('Nora·child', 'child'), shown: [] },
  { picture: '@Nora waits.', mentionRefs: choose('Nora', 'grown-up'), shown: [GROWN_UP] },
  { picture: 'Nora·grown-up dreams of @Nora.', mentionRefs: CHILD, shown: [GROWN_UP] },
  { picture: 'The Nora·ghost turns into @Nora.', listed: ['Nora·ghost', 'Nora'], mentionRefs: CHILD, shown: ['Nora·ghost'] },
])('“$picture” shows $shown of the storyboard beside $mentionRefs', ({ picture, listed = ['Nora'], mentionRefs, shown }) => {
  const shot = createSampleShot({ index: 1, visualDescription: picture, requiredAssetNames: listed, mentionRefs })
  const script = createSampleScript([attachSingleShotTimeline(shot)], { characters })
  expect(deriveScriptShotReferencedAssetIds(script, script.shots[0]!).sort()).toEqual(shown)
})

test('a grown-up goes on telling of the child whom a picture marks', () => {
  const told = {
    visualDescription: '@Nora plays.',
    dialogueOrNarration: 'Nora (narration): "I was six."',
    speechMode: 'narration' as const,
  }
  const shot = createSampleShot({ index: 1, ...told, requiredAssetNames: ['Nora'], mentionRefs: CHILD })
  expect(deriveScriptShotReferencedAssetIds(createSampleScript([shot], { characters }), shot)).toEqual([GROWN_UP])
})

test('whoever another cut of the clip shows in the usual look is sent in both', () => {
  const [row] = attachSingleShotTimeline(createSampleShot({ index: 1, requiredAssetNames: ['Nora'] })).timelineSegments!
  const timelineSegments = ['@Nora waits.', 'Nora sleeps.'].map((visualDescription) => ({ ...row!, visualDescription }))
  const shot = createSampleShot({ index: 1, requiredAssetNames: ['Nora'], mentionRefs: CHILD, timelineSegments })
  expect(deriveScriptShotReferencedAssetIds(createSampleScript([shot], { characters }), shot)).toEqual([GROWN_UP])
})
