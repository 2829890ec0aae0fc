/*
 * Checks that canvas nodes take names, images and availability from their world, and which
 * generation state wins when both the node and the store have one. The nodes refer to one sample
 * character and start with an outdated name, so that a change is visible.
 */
import { expect, test } from 'vitest'
import type { ImageGenerationData } from '#schema/canvas/node-data'
import { createSampleWindow } from '#schema/canvas/sample-canvas'
import type { WorldAssetGenerationState } from '#schema/records/world'
import { sampleAttachment, sampleCharacter, sampleHash, sampleWorld } from '#schema/canvas/world-assets/sample-world'
import { resolveWorldAssetWindows } from './world-asset-windows'

const world = sampleWorld({ characters: [sampleCharacter()], characterAssets: [sampleAttachment('1')] })
const ann = { worldId: 'world', entityType: 'character', entityId: 'ann' } as const
const node = (id: string, imageGeneration?: ImageGenerationData) =>
  createSampleWindow({ id, type: 'world-asset', data: { ...ann, entityName: 'Old name', imageGeneration } })

test('nodes follow their asset through renaming, deletion and return, and then rest', () => {
  const named = resolveWorldAssetWindows([node('a'), node('b')], world, new Map())
  // The first node of an asset keeps the bare name, and numbering starts at 1 with the second.
  expect(named.map(({ title }) => title)).toEqual(['Ann', 'Ann-1'])
  // A second pass must give back the very list, or each pass would look like a change.
  expect(resolveWorldAssetWindows(named, world, new Map())).toBe(named)
  // The empty world stands for a deleted character: the node keeps its last name but loses the
  // image.
  const orphaned = resolveWorldAssetWindows(named, sampleWorld(), new Map())
  expect(orphaned[0]?.data).toMatchObject({ entityName: 'Ann', availability: 'unavailable' })
  expect(orphaned[0]?.data).not.toHaveProperty('previewBlobHash')
  expect(resolveWorldAssetWindows(orphaned, world, new Map())[0]?.data).toMatchObject({
    availability: 'available',
    previewBlobHash: sampleHash('1'),
  })
})

/**
 * Node and record share the run's id and its queue time, so the cases differ only in status and
 * source window.
 */
const run = { prompt: 'Ann', generationRunId: 'run', queuedAt: '2026-01-02' }
// A running node gives way only to a completed result stored for its own window. A stored failure
// must not end a resumed run, and a stored queue entry must not start one.
test.for([
  { name: 'takes its result', own: 'generating', stored: { status: 'complete' }, from: 'a', expected: 'complete' },
  { name: "ignores another node's", own: 'generating', stored: { status: 'complete' }, from: 'b', expected: 'generating' },
  { name: 'stays resumed', own: 'queued', stored: { status: 'failed' }, from: 'a', expected: 'queued' },
  { name: 'is never queued again', own: 'idle', stored: { status: 'queued' }, from: 'a', expected: 'idle' },
] as const)('beside a stored state, the run of a node $name', ({ own, stored, from, expected }) => {
  const record: WorldAssetGenerationState = {
    ...ann,
    sourceProjectId: 'project',
    sourceWindowId: from,
    state: { ...run, ...stored },
    updatedAt: '',
  }
  // The map's key has to equal the identity computed for the node, or the record would not be
  // found and the node's own state would stay.
  const [resolved] = resolveWorldAssetWindows([node('a', { ...run, status: own })], world, new Map([['world:character:ann', record]]))
  expect(resolved?.data.imageGeneration).toMatchObject({ status: expected })
})
