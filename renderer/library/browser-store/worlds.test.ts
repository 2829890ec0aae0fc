/*
 * Exercises worlds, their assets, drafts and generation states through the exported functions of
 * two modules, against the real localStorage. The tests build what they need through those same
 * functions and mostly read it back with getStoredWorld or one of the lists, so that they bind
 * what is kept and not only what a call returns. Nothing may carry over from one test to the next.
 * Images appear only as hashes, and the same digit stands for the same image. Many expectations
 * use toMatchObject, which ignores further fields but does compare the length of a list.
 */
import { afterEach, expect, test } from 'vitest'
import type { WorldAssetKind } from '#schema/records/world'
import {
  activateStoredWorldAssetImageVersion,
  adoptStoredProjectDraftAssets,
  createStoredDraftAsset,
  listStoredDraftAssets,
  materializeStoredGeneratedWorldAsset,
  promoteStoredDraftAsset,
  updateStoredDraftAsset,
} from '../worlds/stored-draft-assets'
import {
  attachStoredCharacterAsset,
  attachStoredSceneAsset,
  createStoredCharacter,
  createStoredProp,
  createStoredScene,
  createStoredWorld,
  deleteStoredWorldAssets,
  getStoredWorld,
  listStoredWorldAssetGenerationStates,
  listStoredWorlds,
  undoStoredWorldAssetDeletion,
  updateStoredCharacter,
  updateStoredScene,
  updateStoredWorld,
  upsertStoredWorldAssetGenerationState,
} from '../worlds/stored-worlds'

// The tests share one localStorage and several of them create a world named "Harbour", so a world
// left behind would make the next of them fail with a taken name.
afterEach(() => localStorage.clear())

/**
 * Repeats one digit to the 64 places of a SHA-256 in hex, so hash('a') and hash('b') are two
 * well-formed, different images.
 */
const hash = (digit: string) => `sha256:${digit.repeat(64)}`
const TAKEN = /DUPLICATE_NAME/

test('a name stands for one world of a workspace, and for one asset of a world', async () => {
  // Outer spaces are cut and an inner run of them shrinks to one before the name is stored.
  const world = await createStoredWorld({ name: ' Harbour  town ' })
  expect(world.name).toBe('Harbour town')
  // Names are compared without regard to case, so the capitals don't make this a new name.
  await expect(createStoredWorld({ name: 'HARBOUR TOWN' })).rejects.toThrow(TAKEN)
  // The same name is free here because the first world went into the default workspace, and names
  // are compared within one workspace.
  await createStoredWorld({ name: 'Harbour town', workspaceId: 'workspace_personal' })
  // A world doesn't stand in its own way: changing the case of its own name passes and takes the
  // revision from 1 to 2.
  await expect(updateStoredWorld(world.id, { name: 'Harbour Town' })).resolves.toMatchObject({ revision: 2 })

  const scene = await createStoredScene(world.id, { name: 'Lantern' })
  // Scenes, props and characters share one set of names, so a prop can't take the name of a scene.
  await expect(createStoredProp(world.id, { name: 'lantern' })).rejects.toThrow(TAKEN)
  await expect(createStoredCharacter(world.id, { name: ' ' })).rejects.toThrow('must be a non-empty string')
  await expect(updateStoredScene(scene.id, { name: 'Lantern', description: null })).resolves.toMatchObject({ revision: 2 })
  // The two refused creations must leave nothing behind, and the scene is still there just once.
  expect(await getStoredWorld(world.id)).toMatchObject({ scenes: [{ name: 'Lantern' }], props: [], characters: [] })
})

test('an archived world is no longer listed, but can still be read', async () => {
  const { id } = await createStoredWorld({ name: 'Harbour', lore: { era: 'late' } })
  // The list holds summaries without the lore; the whole world comes from getStoredWorld.
  expect(await listStoredWorlds()).toEqual([expect.not.objectContaining({ lore: expect.anything() })])
  await updateStoredWorld(id, { status: 'archived' })
  expect(await listStoredWorlds()).toEqual([])
  // Setting the status to archived only takes the world off the list. Its record keeps the lore
  // and is still found by id.
  expect(await getStoredWorld(id)).toMatchObject({ world: { lore: { era: 'late' } } })
})

test('deleted assets come back as they were, unless something is in their way', async () => {
  const { id: worldId } = await createStoredWorld({ name: 'Harbour' })
  // With an image version given, this makes a scene, its image and a version at once, so that the
  // deletion below has three kinds of records to remove and bring back.
  const image = { worldId, kind: 'scene', name: 'Quay', blobHash: hash('a'), imageVersion: { source: 'generated' } } as const
  const { entityId: quay } = await materializeStoredGeneratedWorldAsset(image)
  const { id: rope } = await createStoredProp(worldId, { name: 'Rope' })
  const select = (kind: WorldAssetKind, entityId: string) => ({ kind, entityId })
  const remove = (...assets: ReturnType<typeof select>[]) => deleteStoredWorldAssets({ worldId, assets })

  // One unknown asset makes the whole deletion fail. The rope is named before it and must survive,
  // since the next deletion names it again.
  await expect(remove(select('prop', rope), select('prop', 'gone'))).rejects.toThrow('World prop gone was not found.')
  const before = await getStoredWorld(worldId)
  // Naming the rope twice is allowed and counts once: the undo below brings back a single prop.
  const { undoToken } = await remove(select('scene', quay), select('prop', rope), select('prop', rope))
  expect(await getStoredWorld(worldId)).toMatchObject({ scenes: [], sceneAssets: [], props: [], assetImageVersions: [] })

  // While the rope is deleted its name is free, even for another kind of asset. That is what then
  // blocks the undo.
  const { id: usurper } = await createStoredCharacter(worldId, { name: 'Rope' })
  await expect(undoStoredWorldAssetDeletion(undoToken)).rejects.toThrow(TAKEN)
  // The refused undo has neither restored anything nor used up its token, so the same token works
  // once the name is free again.
  await updateStoredCharacter(usurper, { name: 'Rope maker' })
  const restored = await undoStoredWorldAssetDeletion(undoToken)
  expect(restored).toMatchObject({ scenes: [{ status: 'ready' }], props: [{ status: 'draft' }] })
  // Unlike the loose match above, these two compare every field, so a version or image that comes
  // back with a changed id or time would fail here.
  expect(restored.assetImageVersions).toEqual(before?.assetImageVersions)
  expect(restored.sceneAssets).toEqual(before?.sceneAssets)
  await expect(undoStoredWorldAssetDeletion(undoToken)).rejects.toThrow('can no longer be undone')
})

test('a character keeps the voice that the user chose, and any other follows the character', async () => {
  const { id: worldId } = await createStoredWorld({ name: 'Harbour' })
  // The binding source "manual" is what marks this voice as the user's choice.
  const own = { id: 'asset_1', name: 'Mine', source: 'uploaded', sampleBlobHash: hash('b'), gender: 'female', bindingSource: 'manual' }
  const chosen = await createStoredCharacter(worldId, { name: 'Quill', voiceProfile: own })
  // No gender was given for the character, so it is taken from the voice.
  expect(chosen).toMatchObject({ gender: 'female', voiceProfile: own })
  expect(await updateStoredCharacter(chosen.id, { name: 'King Quill' })).toMatchObject({ voiceProfile: own })

  const first = await createStoredCharacter(worldId, { name: 'Lin', gender: 'male' })
  const second = await createStoredCharacter(worldId, { name: 'Lin Senior', gender: 'male' })
  expect(first.voiceProfile.bindingSource).toBe('automatic')
  // Both characters are male and in the same world, yet the automatic choice must not give them
  // the same voice.
  expect(second.voiceProfile.id).not.toBe(first.voiceProfile.id)
  // An update that leaves the gender alone keeps the automatic voice; only the change to "female"
  // in the next step makes it choose again.
  expect(await updateStoredCharacter(first.id, { status: 'ready' })).toMatchObject({ voiceProfile: first.voiceProfile })
  expect(await updateStoredCharacter(first.id, { gender: 'female' })).toMatchObject({ voiceProfile: { gender: 'female' } })
})

test('an image that is attached stands for its asset unless it only guides generation', async () => {
  const { id: worldId } = await createStoredWorld({ name: 'Harbour' })
  // Both assets get the same image, so the tests below can tell the records apart only by their
  // kind, order and current mark.
  const make = (kind: WorldAssetKind, name: string) =>
    materializeStoredGeneratedWorldAsset({ worldId, kind, name, blobHash: hash('a'), imageVersion: { source: 'generated' } })
  const { entityId: quay } = await make('scene', 'Quay')
  const { entityId: lin } = await make('character', 'Lin')
  // A generation reference is added beside the scene's image and doesn't replace it, so both
  // versions stay current.
  await attachStoredSceneAsset(quay, { blobHash: hash('b'), role: 'generation_reference' })
  expect((await getStoredWorld(worldId))?.assetImageVersions.map(({ isCurrent }) => isCurrent)).toEqual([true, true])
  // A character sheet does take the place of the image before it. Lin's version belongs to image
  // a, while the character now shows c, so that version is no longer current. The scene keeps both
  // of its images, a and b.
  await attachStoredCharacterAsset(lin, { blobHash: hash('c'), role: 'character_sheet' })
  expect(await getStoredWorld(worldId)).toMatchObject({
    assetImageVersions: [{ isCurrent: true }, { isCurrent: false }],
    characters: [{ primarySheetBlobHash: hash('c') }],
    characterAssets: [{ blobHash: hash('c') }],
    sceneAssets: [{ blobHash: hash('a') }, { blobHash: hash('b') }],
  })
})

test('an image finds its asset by name, or makes one under a free name', async () => {
  const { id: worldId } = await createStoredWorld({ name: 'Harbour' })
  const image = { worldId, kind: 'character', name: 'lin', blobHash: hash('a') } as const
  const { id: lin } = await createStoredCharacter(worldId, { name: 'Lin', dna: { persona: 'sailor' } })
  // The image says "lin" and the character is called "Lin": the search by name ignores case, and
  // the existing character is used.
  expect(await materializeStoredGeneratedWorldAsset(image)).toMatchObject({ entityId: lin, created: false })
  // The label of an open draft also counts as taken. With "Lin" held by the character and "Lin-1"
  // by this draft, the next free name is "Lin-2".
  await createStoredDraftAsset({ worldId, targetKind: 'character_sheet', blobHash: hash('b'), label: 'Lin-1' })
  // With reuseByName off, the equal name no longer leads to the existing character, so a second
  // one is made. No image version was passed, hence the null id.
  const other = await materializeStoredGeneratedWorldAsset({ ...image, name: 'Lin', reuseByName: false, description: ' A  cook ' })
  expect(other).toMatchObject({ created: true, imageVersionId: null })
  // The description is tidied from ' A  cook ' to 'A cook' and fills two fields of the new
  // character's dna, while the first character's dna stays untouched.
  expect(other.world.characters).toMatchObject([
    { name: 'Lin', dna: { persona: 'sailor' } },
    {
      name: 'Lin-2',
      revision: 2,
      status: 'ready',
      primarySheetBlobHash: hash('a'),
      dna: { profile: 'A cook', visualDescription: 'A cook' },
    },
  ])
  // Here the asset is addressed by its id and is to take over the given name. The rule of free
  // names holds for this way in too.
  const renaming = { worldId, kind: 'character', entityId: lin, updateIdentity: true } as const
  await expect(materializeStoredGeneratedWorldAsset({ ...renaming, name: 'Lin-2' })).rejects.toThrow(TAKEN)
})

test('an earlier image brings back the texts that went with it', async () => {
  const { id: worldId } = await createStoredWorld({ name: 'Harbour' })
  // Every call names "Quay", so all of them land on one scene, each with the text that goes with
  // its image.
  const make = (digit: string, text: string) =>
    materializeStoredGeneratedWorldAsset({
      ...{ worldId, kind: 'scene', name: 'Quay', description: text, imagePrompt: text, blobHash: hash(digit) },
      imageVersion: { source: 'generated', basePrompt: text },
    })
  const { entityId, imageVersionId } = await make('a', 'at dawn')
  await make('b', 'at night')
  // The same image with the same text is recognised: the first version's id comes back, and after
  // four calls there are still only two versions.
  expect((await make('a', 'at dawn')).imageVersionId).toBe(imageVersionId)
  const { world: later } = await make('b', 'at night')
  expect(later.assetImageVersions).toMatchObject([{ isCurrent: false }, { isCurrent: true }])

  const selection = { worldId, entityKind: 'scene', entityId, versionId: imageVersionId ?? '' } as const
  // The scene stood at "at night" with image b. Choosing the first version brings back its
  // description, image prompt and image together, and the current mark moves while the order of
  // the versions stays.
  const { world } = await activateStoredWorldAssetImageVersion(selection)
  expect(world).toMatchObject({
    scenes: [{ description: 'at dawn', metadata: { imagePrompt: 'at dawn' } }],
    sceneAssets: [{ blobHash: hash('a') }],
    assetImageVersions: [{ isCurrent: true }, { isCurrent: false }],
  })
  // A version is looked up together with its entity, so a valid version id under another entity id
  // finds nothing.
  await expect(activateStoredWorldAssetImageVersion({ ...selection, entityId: 'other' })).rejects.toThrow('was not found')
})

test('a canvas node has one open draft for the same project and world', async () => {
  const draft = { projectId: 'p', sourceNodeId: 'node', targetKind: 'character_sheet' } as const
  const first = await createStoredDraftAsset({ ...draft, blobHash: hash('a'), label: 'Lin', prompt: 'a sailor' })
  // The second draft from the same node overwrites the open one and keeps its id. A label of null
  // clears the label, whereas the prompt, which is left out, keeps its old text.
  const next = await createStoredDraftAsset({ ...draft, blobHash: hash('b'), label: null })
  expect(next).toMatchObject({ id: first.id, blobHash: hash('b'), label: null, prompt: 'a sailor' })
  // Another world makes this a draft of its own, although project and node are the same.
  await createStoredDraftAsset({ ...draft, blobHash: hash('c'), worldId: 'w' })
  await createStoredDraftAsset({ projectId: 'p', targetKind: 'scene_ref', blobHash: hash('d') })
  // Two drafts have no world: the one of the node, overwritten once, and the one without a node.
  expect(await listStoredDraftAssets({ worldId: null })).toHaveLength(2)
  // An empty list of kinds adopts nothing, whereas leaving the list out, as below, puts no limit
  // on the kind.
  expect(await adoptStoredProjectDraftAssets({ projectId: 'p', worldId: 'w2', targetKinds: [] })).toEqual([])
  // The node has an open draft in that world already.
  expect(await adoptStoredProjectDraftAssets({ projectId: 'p', worldId: 'w' })).toMatchObject([{ targetKind: 'scene_ref', worldId: 'w' }])
})

test('a draft joins a world once', async () => {
  const { id: worldId } = await createStoredWorld({ name: 'Harbour' })
  // All drafts bear the same label and image, so what differs below comes from the target kind
  // alone.
  const draftOf = async (targetKind: 'character_sheet' | 'style_ref' | 'motion_board') =>
    (await createStoredDraftAsset({ worldId, targetKind, blobHash: hash('a'), label: 'Lin' })).id
  const sheet = await draftOf('character_sheet')
  const { draftAsset, world } = await promoteStoredDraftAsset({ draftAssetId: sheet, worldId })
  // Promoting a character sheet makes a character named after the draft's label, with the draft's
  // image as its main sheet.
  expect(world.characters).toMatchObject([{ id: draftAsset.promotedEntityId, name: 'Lin', primarySheetBlobHash: hash('a') }])
  await expect(promoteStoredDraftAsset({ draftAssetId: sheet, worldId })).rejects.toThrow('Draft asset is not promotable.')
  // Promotion is final. Dismissing the draft afterwards raises no error, but the status stays as
  // it was.
  expect(await updateStoredDraftAsset(sheet, { status: 'dismissed' })).toMatchObject({ status: 'promoted' })
  // A style reference becomes a shared asset of the world and not an entity, so there is no
  // promoted entity to name.
  const style = await promoteStoredDraftAsset({ draftAssetId: await draftOf('style_ref'), worldId })
  expect(style).toMatchObject({ draftAsset: { promotedEntityId: null }, world: { sharedAssets: [{ kind: 'style_ref' }] } })
  const board = await draftOf('motion_board')
  await expect(promoteStoredDraftAsset({ draftAssetId: board, worldId })).rejects.toThrow('belongs to a shot')
  // The refused board is still open, while the two promoted drafts no longer appear in the list.
  expect(await listStoredDraftAssets({ worldId })).toMatchObject([{ id: board }])
})

test('a late report of an earlier generation changes nothing', async () => {
  const asset = { worldId: 'w', entityType: 'scene', entityId: 'quay' } as const
  const report = (generationRunId: string, queuedAt: string) =>
    upsertStoredWorldAssetGenerationState({ ...asset, state: { generationRunId, queuedAt, status: 'queued' } })
  // The reports arrive in the wrong order: the run queued on the later day comes first. The older
  // one is then answered with the state that was kept.
  await report('second', '2024-05-02')
  expect(await report('first', '2024-05-01')).toMatchObject({ state: { generationRunId: 'second' } })
  // A state without a run or a time is accepted for an asset that has none yet, and it leaves the
  // state of the other asset alone.
  await upsertStoredWorldAssetGenerationState({ ...asset, entityId: 'pier', state: {} })
  expect(await listStoredWorldAssetGenerationStates('w')).toMatchObject([{ entityId: 'pier' }, { state: { generationRunId: 'second' } }])
})

test('worlds that cannot be read are kept aside', async () => {
  // This is valid JSON, but its bundles are an object where a list is needed, so it can't be read
  // as worlds.
  localStorage.setItem('tovan-studio-worlds:v1', '{"bundles":{}}')
  expect(await listStoredWorlds()).toEqual([])
  await createStoredWorld({ name: 'Harbour' })
  // The old text must survive word for word under another key, even after a new world has been
  // written.
  const aside = Object.keys(localStorage).filter((key) => key.includes('unreadable'))
  expect(aside.map((key) => localStorage.getItem(key))).toEqual(['{"bundles":{}}'])
})
