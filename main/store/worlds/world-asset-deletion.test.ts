import { expect, test } from 'vitest'
import { addTestBlob, openTestStore, recordChanges } from '../test-store'

function openWorld() {
  const store = openTestStore({ userId: 'mei' })
  const { id: worldId } = store.worlds.createWorld({ name: 'Moon harbour' })
  const lin = store.worlds.createCharacter(worldId, { name: 'Lin' })
  const pier = store.worlds.createScene(worldId, { name: 'Pier' })
  return { store, worldId, lin, pier }
}

test('each deletion can be undone, once', () => {
  const { store, worldId, lin, pier } = openWorld()
  const before = store.worlds.getWorld(worldId)!
  const first = store.worldAssetDeletion.deleteWorldAssets({ worldId, assets: [{ kind: 'scene', entityId: pier.id }] })
  const changes = recordChanges(store)
  const asset = { kind: 'character', entityId: lin.id } as const
  const second = store.worldAssetDeletion.deleteWorldAssets({ worldId, assets: [asset, asset] })
  expect(second.deletedAssets).toEqual([asset])
  expect(changes).toEqual([{ scope: 'worlds', worldId }])
  const undo = (token: string) => () => store.worldAssetDeletion.undoWorldAssetDeletion(token)
  // A name that is taken meanwhile doesn't use the token up.
  const other = store.worlds.createProp(worldId, { name: 'Lin' })
  expect(undo(second.undoToken)).toThrow('[DUPLICATE_NAME]')
  store.worlds.updateProp(other.id, { name: 'Lantern' })
  expect(undo(second.undoToken)().characters).toMatchObject([{ id: lin.id, voiceProfile: before.characters[0]!.voiceProfile }])
  expect(undo(second.undoToken)).toThrow('This World asset deletion can no longer be undone.')
  expect(undo(first.undoToken)().scenes).toMatchObject([{ id: pier.id }])
})

test('an asset from the recycle bin has its images in reach again, and gives access to no others', () => {
  const { store, worldId, pier } = openWorld()
  const blobHash = addTestBlob(store)
  store.worlds.attachSceneAsset(pier.id, { blobHash, role: 'reference' })
  store.setAccessContext('lan')
  const foreign = addTestBlob(store, 'private')
  store.setAccessContext('mei')
  const { snapshot } = store.worldAssetDeletion.deleteWorldAssetsWithSnapshot({ worldId, assets: [{ kind: 'scene', entityId: pier.id }] })
  const [entry] = snapshot.assets
  const forged = { ...entry!.attachments![0]!, id: 'scene_asset_forged', blobHash: foreign }
  const kept = { ...snapshot, assets: [{ ...entry!, attachments: [...entry!.attachments!, forged] }] }
  store.worldAssetDeletion.restoreWorldAssetsFromRecycleBin(kept, 'Old pier')
  const restored = store.worlds.getWorld(worldId)
  expect(restored?.scenes).toMatchObject([{ id: pier.id, name: 'Old pier' }])
  expect(restored?.sceneAssets).toMatchObject([{ blobHash }])
  const references = store.db.prepare(
    `SELECT blob_hash, reference_id FROM blob_workspace_refs WHERE reference_type = 'world_asset_restore'`,
  )
  expect(references.raw().all()).toEqual([[blobHash, pier.id]])
  expect(store.blobs.getAssetFile(foreign)).toBeNull()
})

test('counts what the canvases of the visible projects still show of an asset', () => {
  const { store, lin, pier } = openWorld()
  const selections = [
    { kind: 'character', entityId: lin.id },
    { kind: 'scene', entityId: pier.id },
  ] as const
  store.projects.createProject('Empty')
  const project = store.projects.createProject('Dawn')
  expect(store.worldAssetDeletion.inspectWorldAssetReferences(selections)).toMatchObject({ referenceCount: 0 })
  store.canvas.saveCanvasDocument(project.id, {
    windows: [
      { id: 'a', entityId: lin.id },
      { id: 'b', data: { worldEntityId: lin.id } },
    ],
  })
  expect(store.worldAssetDeletion.inspectWorldAssetReferences(selections)).toEqual({
    projectCount: 1,
    referenceCount: 2,
    referencedAssetCount: 1,
  })
})
