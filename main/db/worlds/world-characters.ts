/*
 * Reads and writes the characters of a world, converting between records and rows that hold JSON
 * text. Creating and revising each run in one transaction that covers the blob row, the character,
 * its sheet and voice revisions and the touch on the world. An update first compares the patched
 * record with the stored one and goes on to a revision only if they differ. The bare insert and
 * overwrite make no such checks; storing a whole bundle uses them too, inside its own transaction.
 */
import { trimEntityName } from '#schema/entity-names'
import { isEqual } from '#schema/is-equal'
import type { NewCharacter } from '#schema/records/new-world-records'
import type { ArrivingCharacter, CharacterRecord } from '#schema/records/world'
import { deriveEntityId, newEntityId } from '../entity-id'
import { readJsonObject, toJsonText } from '../json-column'
import { timestamp } from '../timestamp'
import { readFactsColumn, toFactsColumn } from './asset-facts'
import { assertWorldAssetNameAvailable, IS_ACTIVE } from './world-assets'
import { ensureAssetBlob } from './world-blobs'
import type { WorldConnection } from './world-connection'
import { requireWorld, touchWorld } from './world-records'
import { recordCharacterSheetRevision, recordVoiceRevision } from './world-revision-snapshots'

/**
 * earlierTexts has no column of its own: it is stored within the dna text and taken out again on
 * reading.
 */
type CharacterRow = Omit<CharacterRecord, 'dna' | 'voiceProfile' | 'earlierTexts'> & { dna: string; voiceProfile: string }

const SELECT_CHARACTERS = `SELECT id, world_id AS worldId, name, gender, dna_json AS dna, primary_sheet_blob_hash AS primarySheetBlobHash,
  voice_profile_json AS voiceProfile, revision, status, created_at AS createdAt, updated_at AS updatedAt FROM characters`

export function listCharacters(connection: WorldConnection, worldId: string): CharacterRecord[] {
  return connection
    .prepare<CharacterRow>(`${SELECT_CHARACTERS} WHERE world_id = @worldId AND ${IS_ACTIVE} ORDER BY name`)
    .all({ worldId })
    .map(toCharacterRecord)
}

export function requireCharacter(connection: WorldConnection, characterId: string): CharacterRecord {
  const row = connection.prepare<CharacterRow>(`${SELECT_CHARACTERS} WHERE id = @characterId AND ${IS_ACTIVE}`).get({ characterId })
  if (!row) throw new Error(`Character ${characterId} was not found.`)
  // The row was found by its id alone, so its world still has to pass the check before the record
  // is handed out.
  requireWorld(connection, row.worldId)
  return toCharacterRecord(row)
}

export function createCharacter(connection: WorldConnection, worldId: string, input: NewCharacter): CharacterRecord {
  requireWorld(connection, worldId)
  const name = trimEntityName(input.name)
  // Checks the trimmed name, which is the one that gets stored.
  assertWorldAssetNameAvailable(connection, worldId, name)
  const now = timestamp()
  const character: CharacterRecord = {
    id: input.derivedFrom ? deriveEntityId(connection.db, 'character', input.derivedFrom) : newEntityId('character'),
    worldId,
    name,
    gender: input.gender ?? null,
    dna: input.dna ?? {},
    primarySheetBlobHash: input.primarySheetBlobHash || null,
    voiceProfile: input.voiceProfile ?? {},
    revision: 1,
    status: input.status ?? 'draft',
    createdAt: now,
    updatedAt: now,
  }
  return connection.transaction(() => {
    if (character.primarySheetBlobHash) ensureAssetBlob(connection, { blobHash: character.primarySheetBlobHash })
    insertCharacter(connection, character)
    recordCharacterSheetRevision(connection, character)
    recordVoiceRevision(connection, character)
    touchWorld(connection, worldId, now)
    return character
  })
}

/** In a patch an absent field stays; null clears the gender and the sheet. One that says nothing new changes nothing. */
export function updateCharacter(connection: WorldConnection, characterId: string, patch: Partial<NewCharacter>): CharacterRecord {
  const current = requireCharacter(connection, characterId)
  // A patch of status "draft" on a draft character returns the current record, with no new
  // revision and no touch on the world. The name check inside applyPatch runs even then and can
  // throw.
  return isEqual(applyPatch(connection, current, patch), current) ? current : reviseCharacter(connection, characterId, patch)
}

/** The same with a new revision in any case: what is attached to the character has changed. */
export function reviseCharacter(connection: WorldConnection, characterId: string, patch: Partial<NewCharacter> = {}): CharacterRecord {
  const current = requireCharacter(connection, characterId)
  const now = timestamp()
  // Counts up even for an empty patch: revision 3 becomes 4.
  const next = { ...applyPatch(connection, current, patch), revision: current.revision + 1, updatedAt: now }
  return connection.transaction(() => {
    if (patch.primarySheetBlobHash) ensureAssetBlob(connection, { blobHash: patch.primarySheetBlobHash })
    overwriteCharacter(connection, next)
    // Depends on what the patch carries, not on what differs: the same sheet given again is
    // recorded again, while clearing it with null or an empty string records nothing.
    if (patch.primarySheetBlobHash) recordCharacterSheetRevision(connection, next)
    if (patch.voiceProfile) recordVoiceRevision(connection, next)
    touchWorld(connection, current.worldId, now)
    return requireCharacter(connection, characterId)
  })
}

function applyPatch(connection: WorldConnection, current: CharacterRecord, patch: Partial<NewCharacter>): CharacterRecord {
  const name = patch.name === undefined ? current.name : trimEntityName(patch.name)
  // The character's own id is passed along so that keeping its present name doesn't count as a
  // clash.
  if (patch.name !== undefined) assertWorldAssetNameAvailable(connection, current.worldId, name, current.id)
  // For gender and sheet, undefined keeps the value and null clears it; an empty sheet hash also
  // becomes null. dna and voiceProfile are replaced whole, not merged: a dna of { age: 31 } over {
  // age: 30, hair: "red" } loses the hair.
  return {
    ...current,
    name,
    gender: patch.gender === undefined ? current.gender : patch.gender,
    dna: patch.dna ?? current.dna,
    primarySheetBlobHash: patch.primarySheetBlobHash === undefined ? current.primarySheetBlobHash : patch.primarySheetBlobHash || null,
    voiceProfile: patch.voiceProfile ?? current.voiceProfile,
    status: patch.status ?? current.status,
  }
}

/**
 * Needs an unused id: a taken one violates the unique constraint and throws, which
 * replaceWorldBundle relies on to undo the whole import.
 */
export function insertCharacter(connection: WorldConnection, character: ArrivingCharacter): void {
  connection
    .prepare(
      `INSERT INTO characters
         (id, world_id, name, gender, dna_json, primary_sheet_blob_hash, voice_profile_json, revision, status,
          created_at, updated_at)
       VALUES (@id, @worldId, @name, @gender, @dna, @primarySheetBlobHash, @voiceProfile, @revision, @status,
          @createdAt, @updatedAt)`,
    )
    .run(toCharacterRow(character))
}

/** Writes every field of an existing row, which is active afterwards. */
export function overwriteCharacter(connection: WorldConnection, character: ArrivingCharacter): void {
  // If no row has both this id and this world, nothing is written and no error is raised, so
  // callers must know beforehand that the character exists.
  connection
    .prepare(
      `UPDATE characters SET name = @name, gender = @gender, dna_json = @dna, primary_sheet_blob_hash = @primarySheetBlobHash,
         voice_profile_json = @voiceProfile, revision = @revision, status = @status,
         created_at = @createdAt, updated_at = @updatedAt, deleted_at = NULL
       WHERE id = @id AND world_id = @worldId`,
    )
    .run(toCharacterRow(character))
}

function toCharacterRecord(row: CharacterRow): CharacterRecord {
  const { facts: dna, kept } = readFactsColumn(row.dna)
  // The order of the spreads matters: dna and voiceProfile come last so that the parsed objects
  // replace the JSON texts of the row.
  return { ...row, ...kept, dna, voiceProfile: readJsonObject(row.voiceProfile) }
}

/**
 * Arriving characters may lack a gender, which becomes null here because the statements need a
 * value for each named parameter.
 */
function toCharacterRow({ earlierTexts, ...character }: ArrivingCharacter): CharacterRow {
  return {
    ...character,
    gender: character.gender ?? null,
    dna: toFactsColumn(character.dna, { earlierTexts }),
    voiceProfile: toJsonText(character.voiceProfile),
  }
}
