import { expect, test } from 'vitest'
import { DEFAULT_VOICE_CATALOG } from '#schema/production/voices/voice-catalogue'
import type { LocalStore } from '../local-store'
import { addTestBlob, openTestStore, recordChanges } from '../test-store'

const SHARED = 'workspace_local_shared'

function openWorld() {
  const store = openTestStore({ userId: 'mei' })
  const { id: worldId } = store.worlds.createWorld({ name: 'Moon harbour' })
  return { store, worldId }
}

function referencesOf(store: LocalStore, blobHash: string) {
  return store.db
    .prepare(
      `SELECT reference_type AS type, reference_id AS id FROM blob_workspace_refs
      WHERE blob_hash = ? AND reference_type <> 'stored_asset' ORDER BY rowid`,
    )
    .all(blobHash)
}

test('every change of a world is told and queued for the cloud', () => {
  const { store, worldId } = openWorld()
  const changes = recordChanges(store)
  const scene = store.worlds.createScene(worldId, { name: 'Pier' })
  store.worlds.updateScene(scene.id, { description: 'Wet planks' })
  const blobHash = addTestBlob(store)
  const attachment = store.worlds.attachSceneAsset(scene.id, { blobHash, role: 'reference' })
  store.worlds.removeWorldAssetGenerationReference('scene', scene.id)
  store.worlds.deleteScene(scene.id)
  expect(changes).toEqual([
    { scope: 'worlds', worldId, entityId: scene.id },
    { scope: 'worlds', worldId, entityId: scene.id },
    { scope: 'worlds', entityId: scene.id },
    { scope: 'worlds', worldId, entityId: scene.id },
    { scope: 'worlds', worldId, entityId: scene.id },
  ])
  expect(referencesOf(store, blobHash)).toEqual([{ type: 'scene_asset', id: attachment.id }])
  const [operation] = store.repositories.syncOperations.listPending(store.creationWorkspace().id)
  expect(store.sync.withSnapshot(operation!)).toMatchObject({ entityId: worldId, payload: { bundle: { scenes: [] } } })
})

test('refuses images and voices that the account may not read, and changes nothing', () => {
  const { store, worldId } = openWorld()
  store.setAccessContext('lan')
  const foreign = addTestBlob(store, 'private')
  store.setAccessContext('mei')
  const lin = store.worlds.createCharacter(worldId, { name: 'Lin' })
  const before = store.worlds.getWorld(worldId)!
  const voiceProfile = { name: 'Own', source: 'uploaded', sampleBlobHash: foreign }
  const attempts = [
    () => store.worlds.createCharacter(worldId, { name: 'Bo', primarySheetBlobHash: foreign }),
    () => store.worlds.createCharacter(worldId, { name: 'Bo', voiceProfile }),
    () => store.worlds.updateCharacter(lin.id, { voiceProfile }),
    () => store.worlds.attachCharacterAsset(lin.id, { blobHash: foreign, role: 'character_sheet' }),
    () => store.worlds.attachWorldSharedAsset(worldId, { blobHash: foreign, kind: 'style_ref' }),
    () => store.worlds.replaceWorldBundle({ ...before, characters: [{ ...lin, primarySheetBlobHash: foreign }] }),
  ]
  for (const attempt of attempts) expect(attempt).toThrow(`Asset ${foreign} was not found.`)
  expect(store.worlds.getWorld(worldId)).toEqual(before)
  expect(store.blobs.getAssetFile(foreign)).toBeNull()
})

test("another account's world can't be changed through the ids of its assets", () => {
  const { store, worldId } = openWorld()
  const lin = store.worlds.createCharacter(worldId, { name: 'Lin' })
  store.setAccessContext('lan')
  expect(() => store.worlds.deleteCharacter(lin.id)).toThrow(`characters entity ${lin.id} was not found.`)
  expect(() => store.worlds.updateCharacter(lin.id, {})).toThrow(`characters entity ${lin.id} was not found.`)
  expect(store.worlds.listWorldAssetGenerationStates(worldId)).toEqual([])
})

test('a whole world is stored with all its media in reach, and an archived one comes back by it', () => {
  const { store, worldId } = openWorld()
  const [sheet, voice, style] = ['sheet', 'voice', 'style'].map((content) => addTestBlob(store, content)) as [string, string, string]
  const voiceProfile = { name: 'Own', source: 'uploaded', sampleBlobHash: voice }
  const lin = store.worlds.createCharacter(worldId, { name: 'Lin', gender: 'female', voiceProfile })
  store.worlds.createCharacter(worldId, { name: 'Bo', gender: 'male' })
  store.worlds.attachCharacterAsset(lin.id, { blobHash: sheet, role: 'character_sheet' })
  store.worlds.attachWorldSharedAsset(worldId, { blobHash: style, kind: 'style_ref' })
  const bundle = store.worlds.getWorld(worldId)!
  store.repositories.worlds.archiveWorld(worldId)
  store.db.prepare(`DELETE FROM blob_workspace_refs WHERE reference_type <> 'stored_asset'`).run()

  // The recordings of built-in voices needn't be installed for it.
  expect(store.worlds.replaceWorldBundle(bundle)).toEqual(bundle)
  const builtIn = bundle.characters.find(({ name }) => name === 'Bo')!.voiceProfile.sampleBlobHash as string
  expect(store.blobs.getAssetBlobRows([builtIn]).get(builtIn)).toMatchObject({ kind: 'audio' })
  expect(referencesOf(store, sheet)).toEqual([
    { type: 'world_asset', id: bundle.characterAssets[0]!.id },
    { type: 'world_asset', id: lin.id },
  ])
  expect(referencesOf(store, voice)).toEqual([{ type: 'character_voice', id: lin.id }])
  expect(referencesOf(store, style)).toEqual([{ type: 'world_asset', id: bundle.sharedAssets[0]!.id }])
})

test('a generation state is stored when it tells something new, for projects of the same workspace', () => {
  const { store, worldId } = openWorld()
  const { id: entityId } = store.worlds.createProp(worldId, { name: 'Rope' })
  const project = store.projects.createProject('Dawn')
  const changes = recordChanges(store)
  const input = {
    worldId,
    entityType: 'prop',
    entityId,
    sourceProjectId: project.id,
    sourceWindowId: 'node',
    state: { a: 1, b: 2 },
  } as const
  const stored = store.worlds.upsertWorldAssetGenerationState(input)
  expect(store.worlds.upsertWorldAssetGenerationState({ ...input, state: { a: 1, b: 2 } })).toEqual(stored)
  expect(changes).toHaveLength(1)
  store.worlds.upsertWorldAssetGenerationState({ ...input, state: { b: 2, a: 1 } })
  expect(changes).toHaveLength(2)

  const shared = store.projects.createProject('Dusk', SHARED)
  expect(() => store.worlds.upsertWorldAssetGenerationState({ ...input, sourceProjectId: shared.id })).toThrow(
    'A Project and its World must belong to the same Workspace.',
  )
})

test('what is queued or lost on a canvas keeps its asset busy only while that canvas is open and has the node', () => {
  const { store, worldId } = openWorld()
  const entityIds = ['Rope', 'Lamp'].map((name) => store.worlds.createProp(worldId, { name }).id)
  const project = store.projects.createProject('Dawn')
  const other = store.projects.createProject('Dusk')
  store.settings.setActiveProjectId(project.id)
  const showNodes = (...ids: string[]) => store.canvas.saveCanvasDocument(project.id, { windows: ids.map((id) => ({ id })) })
  showNodes('node')
  const states = entityIds.map((entityId, index) =>
    store.worlds.upsertWorldAssetGenerationState({
      ...{ worldId, entityType: 'prop' as const, entityId, sourceProjectId: project.id, sourceWindowId: 'node' },
      state: { status: ['generating', 'complete'][index] },
    }),
  )
  const read = () => store.worlds.listWorldAssetGenerationStates(worldId).toSorted((a) => (a.entityId === entityIds[0] ? -1 : 1))
  expect(read()).toEqual(states)
  showNodes()
  expect(read()).toEqual(states.slice(1))
  showNodes('node')
  expect(read()).toEqual(states)
  store.settings.setActiveProjectId(other.id)
  expect(read()).toEqual(states.slice(1))
  store.settings.setActiveProjectId(project.id)
  expect(read()).toEqual(states)
  store.projects.deleteProject(project.id)
  expect(read()).toEqual(states.slice(1))
})

test('what is being generated for an asset outlasts the arrival of another version of its world', () => {
  const { store, worldId } = openWorld()
  const ids = ['Rope', 'Lamp', 'Sail'].map((name) => store.worlds.createProp(worldId, { name }).id)
  const run = { status: 'generating', generationRunId: 'run', generationTaskId: 'task' }
  const [running] = ids.map((entityId, index) =>
    store.worlds.upsertWorldAssetGenerationState({
      ...{ worldId, entityType: 'prop' as const, entityId, sourceProjectId: null, sourceWindowId: null },
      state: index === 1 ? { ...run, status: 'complete' } : run,
    }),
  )
  const bundle = store.worlds.getWorld(worldId)!
  const arriving = { ...bundle, props: bundle.props.filter(({ name }) => name !== 'Sail') }
  store.worlds.replaceWorldBundle(arriving)
  expect(store.worlds.listWorldAssetGenerationStates(worldId)).toEqual([running])

  const workspaceId = bundle.world.workspaceId
  const pull = (state: object) => {
    const generationStates = [{ worldId, entityType: 'prop', entityId: ids[0], sourceProjectId: null, sourceWindowId: null, state }]
    const payload = { ...store.sync.getWorldSyncSnapshot(worldId), generationStates }
    const entity = { workspaceId, entityType: 'world', entityId: worldId } as const
    store.pulled.applyPulledSyncEntity({ ...entity, serverRevision: 9, deletedAt: null, payload })
    return store.worlds.listWorldAssetGenerationStates(worldId).map((record) => record.state)
  }
  expect(pull({ status: 'complete', generationRunId: 'earlier' })).toEqual([run])
  expect(pull({ status: 'complete', generationRunId: 'run' })).toEqual([{ status: 'complete', generationRunId: 'run' }])
})

test('a new character has a voice of its own that fits', () => {
  const { store, worldId } = openWorld()
  const voices = ['Ada', 'Bea', 'Cleo'].map((name) => store.worlds.createCharacter(worldId, { name, gender: 'female' }).voiceProfile)
  const ids = voices.map(({ id }) => id)
  expect(new Set(ids).size).toBe(3)
  expect(ids.map((id) => DEFAULT_VOICE_CATALOG.find((voice) => voice.id === id)?.gender)).toEqual(['female', 'female', 'female'])
})
