/*
 * Promotes drafts into a world and checks both sides: the world's new records and the draft that
 * points to them. openDraft prepares one draft and a promote function bound to it, so a test
 * states only what differs from a character sheet of a project. Refused promotions are followed by
 * a comparison with the earlier state.
 */
import { expect, test } from 'vitest'
import type { NewDraftAsset } from '#schema/records/draft-asset'
import { addTestBlob, openTestStore, recordChanges } from '../test-store'

/**
 * The draft belongs to the project alone unless the argument says otherwise, so the world comes in
 * with the promotion.
 */
function openDraft(draft: Partial<NewDraftAsset>) {
  const store = openTestStore({ userId: 'mei' })
  const { id: worldId } = store.worlds.createWorld({ name: 'Moon harbour' })
  const { id: projectId } = store.projects.createProject('Dawn')
  const blobHash = addTestBlob(store)
  const { id } = store.drafts.createDraftAsset({ projectId, targetKind: 'character_sheet', blobHash, ...draft })
  // The input is spread last, so a test can replace the world or add a name or target kind.
  const promote = (input = {}) => store.draftPromotion.promoteDraftAsset({ draftAssetId: id, worldId, ...input })
  return { store, worldId, projectId, blobHash, id, promote }
}

test('a character sheet becomes a character with the facts that it was made from', () => {
  const voiceDirection = { ageGroup: 'elderly', language: 'zh', traits: ['calm'] }
  const generationSource = { assetDescription: 'An old ferryman', characterGender: 'male', characterVoiceDirection: voiceDirection }
  // The spaces around the label are there to be trimmed: the character is called 'Lin'.
  const { store, worldId, projectId, blobHash, id, promote } = openDraft({ label: ' Lin ', prompt: 'Grey beard', generationSource })
  const changes = recordChanges(store)
  const { draftAsset, world } = promote()
  const [lin] = world.characters
  expect(lin).toMatchObject({
    name: 'Lin',
    gender: 'male',
    status: 'ready',
    primarySheetBlobHash: blobHash,
    dna: { profile: 'An old ferryman', sourcePrompt: 'Grey beard', imagePrompt: 'Grey beard', voiceDirection },
    voiceProfile: { gender: 'male', bindingSource: 'automatic' },
  })
  expect(world.characterAssets).toMatchObject([{ parentId: lin!.id, role: 'character_sheet', blobHash }])
  expect(draftAsset).toMatchObject({
    status: 'promoted',
    promotedWorldId: worldId,
    promotedEntityId: lin!.id,
    promotedAssetId: world.characterAssets[0]!.id,
  })
  // What the promotion returns equals what it has stored.
  expect(store.drafts.requireDraftAsset(id)).toEqual(draftAsset)
  // The draft is announced first, with the world it goes to although it had none itself, and then
  // the world with its new character.
  expect(changes).toEqual([
    { scope: 'draft_assets', projectId, worldId, entityId: id },
    { scope: 'worlds', worldId, entityId: lin!.id },
  ])
  // The draft can still be found, but its status is no longer 'draft'.
  expect(promote).toThrow('Draft asset is not promotable.')
})

test('a scene waits as a draft, and a style image belongs to the world as a whole', () => {
  // The target given at promotion wins over 'unclassified'. With no label or prompt, the name
  // comes from the generation source.
  const scene = openDraft({ targetKind: 'unclassified', generationSource: { assetName: 'Pier' } })
  expect(scene.promote({ targetKind: 'scene_ref' }).world).toMatchObject({
    scenes: [{ name: 'Pier', status: 'draft', description: null }],
    sceneAssets: [{ role: 'reference', label: 'Pier' }],
  })
  const style = openDraft({ targetKind: 'style_ref' })
  const changes = recordChanges(style.store)
  expect(style.promote().world).toMatchObject({ scenes: [], sharedAssets: [{ kind: 'style_ref', label: 'Style Reference' }] })
  // A style image has no entity of its own, so the announcement names just the world.
  expect(changes.at(-1)).toEqual({ scope: 'worlds', worldId: style.worldId })
})

test('a promotion that is refused leaves the draft and the world as they were', () => {
  const { store, worldId, id, promote } = openDraft({ label: 'Lin' })
  // Taken before the refusals, to be compared with a fresh reading after them.
  const before = [store.drafts.requireDraftAsset(id), store.worlds.getWorld(worldId)]
  const elsewhere = store.worlds.createWorld({ name: 'Reed valley', workspaceId: 'workspace_local_shared' })
  expect(() => promote({ targetKind: 'motion_board' })).toThrow(
    'Draft asset target motion_board belongs to a shot and cannot be promoted into a World.',
  )
  expect(() => promote({ worldId: elsewhere.id })).toThrow('A Project and its World must belong to the same Workspace.')
  expect([store.drafts.requireDraftAsset(id), store.worlds.getWorld(worldId)]).toEqual(before)
  // A prop is enough to block a character of the same name, so names are compared across kinds.
  store.worlds.createProp(worldId, { name: 'Lin' })
  expect(promote).toThrow('[DUPLICATE_NAME]')
  // The refused draft is still open and can be promoted under another name.
  expect(promote({ name: 'Old Lin' }).world.characters).toMatchObject([{ name: 'Old Lin' }])
})
