/*
 * Runs draft images through a test store from creation to dismissal, adoption by a world,
 * restoring and the loss of their project. The tests start from openProject as the account mei,
 * and switch to lan where it matters who may see a draft. Announcements are collected from the
 * moment recordChanges is called, so it comes after the setup that should not count, and the whole
 * list is then compared.
 */
import { expect, test } from 'vitest'
import { addTestBlob, openTestStore, recordChanges } from '../test-store'

/**
 * A second workspace. The world of openProject lies outside it, which makes a mismatch of project
 * and world possible.
 */
const SHARED = 'workspace_local_shared'

/**
 * World and project are made without naming a workspace and end up in the same one, so drafts may
 * name both.
 */
function openProject() {
  const store = openTestStore({ userId: 'mei' })
  const { id: worldId } = store.worlds.createWorld({ name: 'Moon harbour' })
  const { id: projectId } = store.projects.createProject('Dawn')
  // Different contents give different hashes, so a test can tell which image a draft holds.
  const [first, second] = [addTestBlob(store, 'first'), addTestBlob(store, 'second')]
  return { store, worldId, projectId, first, second }
}

test('the next image of a canvas node takes the place of the last one, and keeps what the request leaves out', () => {
  const { store, worldId, projectId, first, second } = openProject()
  const changes = recordChanges(store)
  // The open draft is looked up by project, node and the world, absent here. The target kind is no
  // part of that lookup.
  const node = { projectId, sourceNodeId: 'node', targetKind: 'character_sheet' } as const
  const draft = store.drafts.createDraftAsset({ ...node, blobHash: first, label: 'Lin', prompt: 'A ferryman', mimeType: 'image/png' })
  // Null clears the label and the empty prompt is stored as given, while the absent mimeType stays
  // 'image/png'.
  const next = store.drafts.createDraftAsset({ ...node, blobHash: second, label: null, prompt: '' })
  // Id and creation time come from the first call. The time of change is taken from the result
  // because the clock may have moved on between the calls.
  expect(next).toEqual({ ...draft, blobHash: second, label: null, prompt: '', updatedAt: next.updatedAt })
  expect(store.drafts.listDraftAssets()).toEqual([next])
  // Both announcements name the same id, as the second call rewrote the row instead of adding one.
  // There is no worldId key, because an absent owner is left out rather than sent as null.
  expect(changes).toEqual(Array(2).fill({ scope: 'draft_assets', projectId, entityId: draft.id }))

  // For the project's world it is another draft, and so is one without a node.
  store.drafts.createDraftAsset({ ...node, worldId, blobHash: first })
  // Without a node no open draft is looked for, so two equal calls make two drafts.
  store.drafts.createDraftAsset({ projectId, targetKind: 'unclassified', blobHash: first })
  store.drafts.createDraftAsset({ projectId, targetKind: 'unclassified', blobHash: first })
  // One of the node alone, one of the node for the world and two without a node make four. A
  // worldId of null then asks for drafts without a world, which leaves three, whereas an absent
  // worldId does not filter at all.
  expect(store.drafts.listDraftAssets({ projectId })).toHaveLength(4)
  expect(store.drafts.listDraftAssets({ projectId, worldId: null })).toHaveLength(3)
})

test('drafts are seen with their project or world, and made only for content of one workspace', () => {
  const { store, worldId, projectId, first } = openProject()
  const draft = store.drafts.createDraftAsset({ projectId, targetKind: 'scene_ref', blobHash: first })
  store.drafts.createDraftAsset({ worldId, targetKind: 'scene_ref', blobHash: first })
  const shared = store.projects.createProject('Dusk', SHARED)
  expect(() => store.drafts.createDraftAsset({ projectId: shared.id, worldId, targetKind: 'scene_ref', blobHash: first })).toThrow(
    'A Project and its World must belong to the same Workspace.',
  )
  // The workspace of the project and the world is not open to lan, so both drafts disappear from
  // the list.
  store.setAccessContext('lan')
  expect(store.drafts.listDraftAssets()).toEqual([])
  // A hidden draft gives the same message as an unknown id, since the update first reads it
  // through the visibility filter.
  expect(() => store.drafts.updateDraftAsset(draft.id, { label: 'Mine' })).toThrow(`Draft asset ${draft.id} was not found.`)
  expect(() => store.drafts.createDraftAsset({ targetKind: 'scene_ref', blobHash: first })).toThrow(`Asset ${first} was not found.`)

  store.setAccessContext('mei')
  store.projects.deleteProject(projectId)
  // The draft outlives its project. With neither owner left, it is found through the workspace
  // reference of its image, which was written when the draft was created.
  expect(store.drafts.requireDraftAsset(draft.id)).toMatchObject({ projectId: null, worldId: null })
  // That reference names a workspace of mei, so losing its project does not open the draft to
  // others.
  store.setAccessContext('lan')
  expect(store.drafts.listDraftAssets()).toEqual([])
})

test('a draft is dismissed and taken up again, but a promoted one stays promoted', () => {
  const { store, worldId, first } = openProject()
  const { id } = store.drafts.createDraftAsset({ worldId, targetKind: 'prop_ref', label: 'Rope', blobHash: first })
  expect(store.drafts.updateDraftAsset(id, { status: 'dismissed' })).toMatchObject({ status: 'dismissed', label: 'Rope' })
  expect(store.drafts.updateDraftAsset(id, { status: 'draft', label: null })).toMatchObject({ status: 'draft', label: null })
  store.draftPromotion.promoteDraftAsset({ draftAssetId: id, worldId })
  // The request does not fail, but its status is ignored.
  for (const status of ['dismissed', 'draft'] as const) expect(store.drafts.updateDraftAsset(id, { status }).status).toBe('promoted')
})

test('a world adopts the drafts of its project but for one that it has already', () => {
  const { store, worldId, projectId, first, second } = openProject()
  // The owner is spread last, so a call can add a world or replace the image.
  const create = (sourceNodeId: string, targetKind: 'scene_ref' | 'prop_ref', owner = {}) =>
    store.drafts.createDraftAsset({ projectId, sourceNodeId, targetKind, blobHash: first, ...owner }).id
  const [pier, rope, clashing] = [create('pier', 'scene_ref'), create('rope', 'prop_ref'), create('boat', 'prop_ref')]
  // Same project and node as the clashing draft, but already in the world. Moving the other one
  // there would give the node two open drafts in one place.
  const present = create('boat', 'prop_ref', { worldId, blobHash: second })
  const changes = recordChanges(store)
  const adopt = (filter = {}) => store.drafts.adoptProjectDraftAssets({ projectId, worldId, ...filter }).map(({ id }) => id)
  // An empty list selects nothing, unlike an absent one, which selects everything.
  expect(adopt({ sourceNodeIds: [] })).toEqual([])
  expect(adopt({ targetKinds: [] })).toEqual([])
  expect(changes).toEqual([])
  expect(adopt({ targetKinds: ['scene_ref'] })).toEqual([pier])
  // The pier already has its world and the boat clashes, which leaves the rope.
  expect(adopt()).toEqual([rope])
  expect(adopt()).toEqual([])
  // Two of the calls moved something, and each of them announced the batch once, without an entity
  // id.
  expect(changes).toEqual(Array(2).fill({ scope: 'draft_assets', projectId, worldId }))
  expect(store.drafts.requireDraftAsset(clashing).worldId).toBeNull()
  expect(store.drafts.requireDraftAsset(present).blobHash).toBe(second)
})

test('a draft comes back from the recycle bin with its file, without a project that has moved away', () => {
  const { store, worldId, projectId, first } = openProject()
  const draft = store.drafts.createDraftAsset({ projectId, worldId, targetKind: 'scene_ref', label: 'Pier', blobHash: first })
  const { filePath } = store.blobs.getAssetFile(first)!
  // Hands over the record as it was at creation, still labelled 'Pier', so the expected 'Old pier'
  // shows that the file's name wins.
  const restore = (kept = draft) => store.drafts.restoreWorldDraftFromRecycleBin(kept, filePath, 'Old pier')
  // The draft is still open, and a restore may replace a row only once it is dismissed.
  expect(restore).toThrow('A different or active draft already owns this identity.')
  expect(() => restore({ ...draft, worldId: null })).toThrow('A World draft requires its original World.')
  store.drafts.updateDraftAsset(draft.id, { status: 'dismissed' })
  expect(restore()).toMatchObject({ id: draft.id, projectId, label: 'Old pier', status: 'draft' })

  // The database may have lost everything about it.
  store.db.prepare('DELETE FROM world_draft_assets').run()
  store.db.prepare('DELETE FROM asset_blobs').run()
  // The project now lies in another workspace than the world, so the restored draft must let go of
  // it.
  store.db.prepare(`UPDATE projects SET workspace_id = ?`).run(SHARED)
  const restored = restore()
  expect(store.drafts.listDraftAssets()).toEqual([restored])
  // With the row gone, the creation time can come only from the kept record.
  expect(restored).toMatchObject({ projectId: null, createdAt: draft.createdAt })
  expect(store.blobs.getAssetFile(first)).toMatchObject({ filePath, kind: 'image' })
})

test('what a node has generated is kept while the workspace folder takes no other changes', () => {
  const { store, projectId, first } = openProject()
  store.setWorkspaceWriteGuard(() => {
    throw new Error('WORKSPACE_WRITE_REQUIRED')
  })
  const draft = { projectId, targetKind: 'scene_ref', blobHash: first } as const
  // A draft without a node counts as content, which the guard refuses. The same draft with a node
  // is written as media and passes.
  expect(() => store.drafts.createDraftAsset(draft)).toThrow('WORKSPACE_WRITE_REQUIRED')
  expect(store.drafts.createDraftAsset({ ...draft, sourceNodeId: 'node' }).status).toBe('draft')
})

test('copies of a project can all be deleted, though their drafts come from nodes of one id', () => {
  const { store, projectId, first } = openProject()
  // Both projects exist before the loop begins. The first deletion leaves an open draft of 'node'
  // without a project, and the second would leave another for the same node and world, so the
  // earlier one has to give way.
  for (const id of [projectId, store.projects.createProject('Dawn copy').id]) {
    store.drafts.createDraftAsset({ projectId: id, sourceNodeId: 'node', targetKind: 'character_sheet', blobHash: first })
    store.projects.deleteProject(id)
  }
  expect(store.projects.listProjects()).toEqual([])
})
