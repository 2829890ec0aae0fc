/*
 * Tests the deletion of world assets and its undoing from a snapshot, which is all the recycle bin
 * keeps. Most tests open a world with a fully equipped character, delete her, pass the snapshot
 * through JSON as storage would, and compare the restored world with a bundle read beforehand.
 * They cover rows that are still there, rows that are gone, older records with fewer fields and
 * damaged ones. Time stands still unless a test advances it, so expected timestamps can be exact.
 */
import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import type { WorldBundle } from '#schema/records/world'
import { openTestWorld, testBlobHash } from '../test-world'
import type { WorldAssetDeletionEntry, WorldAssetDeletionSnapshot } from './world-asset-deletion'
import { WorldAssetGenerationStateRepository } from './world-asset-generation-state-repository'

beforeEach(() => {
  // Just `Date` is replaced; real timers keep running.
  vi.useFakeTimers({ toFake: ['Date'], now: new Date('2026-01-01T00:00:00Z') })
})
afterEach(() => {
  vi.useRealTimers()
})

/** A world with the character Lin, who has an image history and a generation under way, and a scene. */
function openWorldWithLin() {
  const opened = openTestWorld()
  const { db, worlds, worldId } = opened
  const lin = worlds.createCharacter(worldId, { name: 'Lin', status: 'ready', voiceProfile: { sampleBlobHash: testBlobHash(9) } }).id
  for (const number of [1, 2]) {
    // Both images go under the same role, so the second takes the place of the first as the sheet,
    // while each gets a version in the image history.
    worlds.attachCharacterAsset(lin, { role: 'character_sheet', blobHash: testBlobHash(number) })
    // Keeps the times of the two rounds apart, which a standing clock would make equal.
    vi.advanceTimersByTime(1000)
    worlds.recordAssetImageVersion({ worldId, entityKind: 'character', entityId: lin, blobHash: testBlobHash(number), source: 'generated' })
  }
  const states = new WorldAssetGenerationStateRepository(db)
  const state = { worldId, entityType: 'character' as const, entityId: lin, sourceProjectId: null, sourceWindowId: null }
  // The damaged generation case below relies on this state: without it the snapshot would have
  // none to falsify.
  states.upsert({ ...state, state: { status: 'generating' } })
  const pier = worlds.createScene(worldId, { name: 'Pier' }).id
  vi.advanceTimersByTime(1000)
  // Read before any deletion, as the measure for what a restore has to bring back.
  const bundle = worlds.getWorld(worldId) as WorldBundle
  const deleteLin = () => {
    // Puts `deletedAt` a second after everything in the bundle, so a time taken from the deletion
    // can't be confused with an earlier one.
    vi.advanceTimersByTime(1000)
    return worlds.deleteWorldAssets(worldId, [{ kind: 'character', entityId: lin }])
  }
  return { ...opened, lin, pier, states, state, bundle, deleteLin }
}

/** The snapshot as the recycle bin gives it back, changed in its only entry. */
function fromRecycleBin(snapshot: WorldAssetDeletionSnapshot, change: Partial<WorldAssetDeletionEntry> = {}): WorldAssetDeletionSnapshot {
  // JSON drops keys whose value is undefined and shares no object with the original, as with a
  // record read from disk.
  const stored = JSON.parse(JSON.stringify(snapshot)) as WorldAssetDeletionSnapshot
  // A key given as undefined in `change` still overrides the stored one, which is how the tests
  // take fields away.
  return { ...stored, assets: stored.assets.map((entry) => ({ ...entry, ...change })) }
}

test('a batch is deleted as a whole or not at all', () => {
  const { worlds, worldId, lin, pier, bundle } = openWorldWithLin()
  const character = { kind: 'character', entityId: lin } as const
  // The pier is a scene, so asking for it as a prop fails. The character before it in the batch is
  // valid and must survive all the same, which the comparison with the bundle shows.
  expect(() => worlds.deleteWorldAssets(worldId, [character, { kind: 'prop', entityId: pier }])).toThrow(
    `World prop ${pier} was not found.`,
  )
  expect(() => worlds.deleteWorldAssets(worldId, [])).toThrow('At least one World asset must be selected for deletion.')
  expect(worlds.getWorld(worldId)).toEqual(bundle)
  // The character is named twice but yields one entry, at the place of its first mention.
  const { assets } = worlds.deleteWorldAssets(worldId, [character, { kind: 'scene', entityId: pier }, character])
  expect(assets.map((entry) => entry.selection.entityId)).toEqual([lin, pier])
  expect(worlds.getWorld(worldId)).toMatchObject({ characters: [], characterAssets: [], scenes: [], assetImageVersions: [] })
})

test('undoing a deletion brings everything back, once', () => {
  const { worlds, worldId, lin, bundle, states, deleteLin } = openWorldWithLin()
  const deleted = fromRecycleBin(deleteLin())
  worlds.restoreWorldAssets(deleted)
  const restored = worlds.getWorld(worldId)!
  const [character] = bundle.characters
  // Two revisions up, one for the deletion and one for the restore, so a character at revision 3
  // comes back at 5. The clock doesn't move between the two, hence `deletedAt` as the time of the
  // update.
  expect(restored.characters).toEqual([{ ...character, revision: (character?.revision ?? 0) + 2, updatedAt: deleted.deletedAt }])
  expect(restored.characterAssets.map((asset) => asset.blobHash)).toEqual([testBlobHash(2)])
  expect(restored.assetImageVersions).toEqual(bundle.assetImageVersions)
  expect(states.list(worldId)).toHaveLength(1)

  // The first restore used the snapshot up: the character is no longer deleted.
  expect(() => worlds.restoreWorldAssets(deleted)).toThrow(`World character ${lin} can no longer be restored.`)
  // Now she is deleted again, but by a later deletion, which the old snapshot must not undo.
  deleteLin()
  expect(() => worlds.restoreWorldAssets(deleted)).toThrow(`World character ${lin} can no longer be restored.`)
})

test('a name taken meanwhile needs another one, and newer progress stays', () => {
  const { worlds, worldId, lin, states, state, deleteLin } = openWorldWithLin()
  const deleted = deleteLin()
  // Blocks the name although it differs in case and belongs to another kind of asset.
  worlds.createProp(worldId, { name: 'lin' })
  states.upsert({ ...state, state: { status: 'complete' } })
  // The refusal leaves the snapshot usable: the next call restores from it under a new name, which
  // is trimmed.
  expect(() => worlds.restoreWorldAssets(deleted)).toThrow('[DUPLICATE_NAME]')
  worlds.restoreWorldAssets(deleted, ' Captain Lin ')
  expect(worlds.requireCharacter(lin).name).toBe('Captain Lin')
  // The snapshot holds 'generating', but a state written after the deletion wins over it.
  expect(states.get(worldId, 'character', lin)?.state).toEqual({ status: 'complete' })
})

test('an asset whose rows are gone is made again from the snapshot alone', () => {
  const { worlds, worldId, bundle, states, deleteLin } = openWorldWithLin()
  const deleted = fromRecycleBin(deleteLin())
  // Replacing the bundle with one that lacks Lin removes even her deleted row, so the snapshot is
  // the only source left.
  worlds.replaceWorldBundle({ ...bundle, characters: [], characterAssets: [], assetImageVersions: [] })
  // Without a workspace id the snapshot can restore an existing row, as the next test shows, but
  // can't make a new one.
  expect(() => worlds.restoreWorldAssets({ ...deleted, workspaceId: undefined })).toThrow(
    'This legacy recycle record requires its original local database to restore.',
  )
  worlds.restoreWorldAssets(deleted)
  const restored = worlds.getWorld(worldId)!
  const [character] = bundle.characters
  // One revision up, not two as in the undo above, where the deleted row was still there.
  expect(restored.characters).toEqual([{ ...character, revision: (character?.revision ?? 0) + 1, updatedAt: deleted.deletedAt }])
  // Attachments take the new time as well, while the image versions come back unchanged.
  expect(restored.characterAssets).toEqual(bundle.characterAssets.map((asset) => ({ ...asset, updatedAt: deleted.deletedAt })))
  expect(restored.assetImageVersions).toEqual(bundle.assetImageVersions)
  expect(states.list(worldId)).toHaveLength(1)
})

test('an older record without a workspace or an entity still restores a row that is there', () => {
  const { worlds, worldId, deleteLin } = openWorldWithLin()
  const older = { attachments: undefined, entity: undefined, revisionSnapshots: undefined, generationState: undefined }
  const deleted = { ...fromRecycleBin(deleteLin(), older), workspaceId: undefined }
  worlds.restoreWorldAssets(deleted)
  // The sheet returns although the record lists no attachments, so it must come from the database.
  expect(worlds.getWorld(worldId)?.characterAssets).toHaveLength(1)
})

/**
 * Each case spoils one field of an otherwise valid entry. The messages may be fragments, as
 * `toThrow` looks for the text within the error.
 */
const damaged: { message: string; change: (entry: WorldAssetDeletionEntry) => Partial<WorldAssetDeletionEntry> }[] = [
  { message: 'Invalid World asset recovery selection.', change: () => ({ selection: { kind: 'worlds' as never, entityId: 'x' } }) },
  { message: 'Invalid World asset recovery state.', change: () => ({ previousStatus: 'deleted' }) },
  { message: 'Invalid World asset recovery state.', change: () => ({ imageVersions: undefined }) },
  {
    message: 'World asset recovery entity identity mismatch.',
    change: ({ entity }) => ({ entity: entity && { ...entity, worldId: 'world_0' } }),
  },
  {
    message: 'World asset recovery revision identity mismatch.',
    // Mapping an empty list would spoil nothing and the case would fail, so the setup must leave
    // Lin with at least one revision snapshot. The same goes for the image versions below.
    change: ({ revisionSnapshots }) => ({ revisionSnapshots: revisionSnapshots?.map((pin) => ({ ...pin, entityId: 'character_0' })) }),
  },
  {
    message: 'World asset recovery generation identity mismatch.',
    change: ({ generationState }) => ({ generationState: generationState && { ...generationState, entityId: 'character_0' } }),
  },
  {
    message: 'World asset recovery image version identity mismatch.',
    change: ({ imageVersions }) => ({ imageVersions: imageVersions.map((version) => ({ ...version, worldId: 'world_0' })) }),
  },
  {
    message: 'is not a blob hash.',
    // A hash has the form that `testBlobHash` builds, 'sha256:' and 64 digits; a path must not get
    // through in its place.
    change: ({ revisionSnapshots }) => ({ revisionSnapshots: revisionSnapshots?.map((pin) => ({ ...pin, blobHash: '../../secret' })) }),
  },
]
test.each(damaged)('a damaged recycle record restores nothing: $message', ({ message, change }) => {
  const { db, worlds, deleteLin } = openWorldWithLin()
  const deleted = deleteLin()
  // Taken after the deletion. Comparing the whole database byte by byte catches a write left
  // behind in any table, not just in those of the character.
  const before = db.serialize()
  const [entry] = deleted.assets as [WorldAssetDeletionEntry]
  expect(() => worlds.restoreWorldAssets(fromRecycleBin(deleted, change(entry)))).toThrow(message)
  expect(db.serialize().equals(before)).toBe(true)
})
