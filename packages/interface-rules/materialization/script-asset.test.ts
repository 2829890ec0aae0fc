/*
 * Follows an image back to its script asset by three ways: a finished run, a materialization
 * request, and an upload. Small documents are built from shared samples in which the script, the
 * run and the entity "ann" refer to each other by fixed ids, so a test changes one id to break one
 * relation. The placement cases run from a table, each checking the whole document after the
 * commit.
 */
import { expect, test } from 'vitest'
import type { CanvasWindow } from '#schema/canvas/canvas-document'
import {
  createSampleConnection as link,
  createSampleDocument,
  createSampleGroup,
  createSampleWindow as node,
} from '#schema/canvas/sample-canvas'
import type { GeneratedImageAsset } from '#schema/generation/results'
import type { MaterializationResult } from '#schema/records/generated-world-asset'
import { sampleAttachment, sampleCharacter, sampleHash, sampleWorld } from '#schema/canvas/world-assets/sample-world'
import { commitMaterializedScriptWorldAsset, commitUploadedScriptAsset, createScriptAssetMaterialization } from './script-asset'

/**
 * The running image node carries this same binding, which ties it to asset "a" of the default
 * script.
 */
const binding = { scriptWindowId: 'script', assetId: 'a' }
const image = { blobHash: sampleHash('1'), imageUrl: 'tovan://asset/1', generationSource: {} } as GeneratedImageAsset
const world = sampleWorld({ characters: [sampleCharacter()], characterAssets: [sampleAttachment('1')] })
/**
 * Its entity is the default one of the shown nodes below, so these count as nodes of the asset
 * that is being committed.
 */
const result: MaterializationResult = { kind: 'character', entityId: 'ann', assetId: 'image-1', imageVersionId: null, created: true, world }

/**
 * Extra fields go onto the script's only asset, for example the node that it had before.
 */
const script = (id = 'script', asset = {}) =>
  node({
    id,
    type: 'script',
    data: { script: { characters: [{ id: 'a', kind: 'character', name: 'Ann', ...asset }], scenes: [], props: [], shots: [] } },
  })
/**
 * Its run id equals the default of commit; a different one makes the result stale.
 */
const running = node({ id: 'image', type: 'image-generation', data: { generationRunId: 'run', scriptAssetBinding: binding } })
const shown = (id: string, entityId = 'ann') =>
  node({ id, type: 'world-asset', data: { worldId: 'world', entityType: 'character', entityId, instanceName: 'Ann' } })

/**
 * The image node is put into a group each time, so that the cases can also check whether a removed
 * node leaves its group.
 */
function commit(windows: CanvasWindow[], links: [string, string][], runId = 'run') {
  const connections = links.map(([from, to]) => link(from, to))
  const document = createSampleDocument(windows, { connections, groups: [createSampleGroup('group', [running])] })
  return commitMaterializedScriptWorldAsset(document, { windowId: 'image', runId, image }, binding, result)
}

/**
 * The reference is the node expected to show the asset in the end. The list called after holds
 * every remaining connection in order: those that were kept first, a new one last. In the third
 * case the title is "Ann-1" because the other script's node keeps the name "Ann".
 */
const cases: { name: string; windows: CanvasWindow[]; links: [string, string][]; reference: string; title: string; after: string[] }[] = [
  { name: 'the image node becomes the asset', windows: [script()], links: [], reference: 'image', title: 'Ann', after: ['image>script'] },
  {
    name: 'a connected node of the entity takes the image, and a second one is disconnected',
    windows: [script(), shown('first'), shown('second')],
    links: [
      ['image', 'script'],
      ['first', 'script'],
      ['second', 'script'],
    ],
    ...{ reference: 'first', title: 'Ann', after: ['first>script'] },
  },
  {
    name: "another script's node is not taken over",
    windows: [script('script', { worldAssetWindowId: 'theirs' }), script('other'), shown('theirs')],
    links: [
      ['theirs', 'other'],
      ['theirs', 'script'],
    ],
    ...{ reference: 'image', title: 'Ann-1', after: ['theirs>other', 'image>script'] },
  },
  {
    name: "the asset's node of a former entity is used for the new one",
    windows: [script('script', { worldAssetWindowId: 'old' }), shown('old', 'deleted')],
    links: [['old', 'script']],
    ...{ reference: 'old', title: 'Ann', after: ['old>script'] },
  },
]
// The script has to be the first window of each case, since its data is read from index 0 below.
for (const { name, windows, links, reference, title, after } of cases) {
  test(name, () => {
    const { document } = commit([...windows, running], links)!
    expect(document.connections.map(({ fromWindowId, toWindowId }) => `${fromWindowId}>${toWindowId}`)).toEqual(after)
    expect(document.windows.find(({ id }) => id === reference)).toMatchObject({
      type: 'world-asset',
      title,
      data: { entityId: 'ann', previewBlobHash: image.blobHash, imageGeneration: { status: 'complete' } },
    })
    // The image node has either turned into the asset or been removed, so none of its former type
    // may remain.
    expect(document.windows.some(({ type }) => type === 'image-generation')).toBe(false)
    // The group keeps the id only where the image node itself became the asset.
    expect(document.groups[0]?.windowIds).toEqual(reference === 'image' ? ['image'] : [])
    expect(document.windows[0]?.data).toMatchObject({
      assetPreparationStatus: 'succeeded',
      script: { characters: [{ promotedEntityId: 'ann', worldAssetWindowId: reference }] },
    })
  })
}

// The node holds "run" while the image reports another run id, so there is no commit at all.
test('the result of a run that was restarted changes nothing', () => {
  expect(commit([script(), running], [], 'earlier run')).toBeNull()
})

// The binding names an asset that the script does not contain. The target stored with the run has
// to supply kind, name and entity, both with the script present and with an empty document.
test('an image whose asset the script has lost still goes to the entity that it was ordered for', () => {
  const targetAsset = { kind: 'character_sheet', name: 'Ann', entityId: 'ann' } as const
  const run = { worldId: 'world', prompt: 'A pilot', scriptAssetBinding: { ...binding, assetId: 'gone' }, targetAsset }
  const materialize = (windows: CanvasWindow[]) => createScriptAssetMaterialization(createSampleDocument(windows), run, image)
  const expected = { worldId: 'world', kind: 'character', entityId: 'ann', blobHash: image.blobHash, description: null }
  expect(materialize([script()])).toMatchObject(expected)
  expect(materialize([])).toMatchObject(expected)
})

// The callback supplies the node, which is not part of the document beforehand. It is therefore
// appended after the script, connected to it, and marked as created for it.
test('an upload for an asset without a node gets one', () => {
  const upload = { ...binding, assetFile: { blobHash: image.blobHash }, result }
  const { document, generation } = commitUploadedScriptAsset(createSampleDocument([script()]), upload, () =>
    node({ id: 'new', type: 'world-asset' }),
  )!
  expect(document.windows[1]).toMatchObject({ id: 'new', title: 'Ann', data: { autoCreatedByScriptWindowId: 'script' } })
  expect(document.connections).toMatchObject([{ fromWindowId: 'new', toWindowId: 'script' }])
  // An upload has no run of its own, so its generation gets an id that starts with the asset's.
  expect(generation.generationRunId).toMatch(/^script-asset-upload:a:/)
})
