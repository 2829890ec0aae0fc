/*
 * Merges a script's new version of a shot into the production shot by a three-way comparison. The
 * stored row and the script's input are first brought into one snapshot form, so that a missing
 * value and its default don't count as a change. Each field is then decided against the previous
 * snapshot, the reference policy key by key and its character and prop lists reference by
 * reference. The result goes through toShotContentRow into the shape that the row writers take.
 * Nothing here touches the database.
 */
import { isEqual } from '#schema/is-equal'
import { normalizeReferencePolicy, type ReferencePolicy, type RevisionRef } from '#schema/production/reference-policy'
import { normalizeShotGenerationContract } from '#schema/production/shots/shot-generation-contract'
import type { JsonRecord } from '#schema/record-reading'
import type { ShotInput, ShotRecord } from '#schema/production/shots/shot'
import { parseJsonObject, toJsonText } from '../json-column'
import { type ShotContentRow, type ShotRow, toShotRecord } from './shot-rows'

/** What a shot says, in the form in which the script's and the production side's versions are compared. */
export type ShotSourceSnapshot = Omit<ShotRecord, 'id' | 'episodeId' | 'revision' | 'createdAt' | 'updatedAt'>

/**
 * Index and prompt have no default. An input of just index 2 and prompt "Rain" gets null for
 * scene, dialogue, emotion, duration and contract, an empty camera and policy, and status "draft".
 */
export function normalizeShotSourceSnapshot(input: ShotInput): ShotSourceSnapshot {
  return {
    sceneId: input.sceneId ?? null,
    index: input.index,
    prompt: input.prompt,
    dialogue: input.dialogue ?? null,
    camera: input.camera ?? {},
    emotion: input.emotion ?? null,
    durationSeconds: input.durationSeconds ?? null,
    generationContract: normalizeShotGenerationContract(input.generationContract) ?? null,
    referencePolicy: { ...input.referencePolicy },
    status: input.status ?? 'draft',
  }
}

/** A stored snapshot, or null for a link that was written without one. */
export function parseShotSourceSnapshot(text: string): ShotSourceSnapshot | null {
  const stored = parseJsonObject(text)
  // Only the two members without a default are tested; normalizing fills in whatever else the text
  // lacks, but doesn't check its types.
  if (typeof stored?.index !== 'number' || typeof stored.prompt !== 'string') return null
  return normalizeShotSourceSnapshot(stored as unknown as ShotInput)
}

/**
 * Normalizes the policy as well, which toShotRecord leaves as stored.
 */
export function readShotContent(row: ShotRow): ShotSourceSnapshot {
  const shot = toShotRecord(row)
  return { ...normalizeShotSourceSnapshot(shot), referencePolicy: { ...normalizeReferencePolicy(shot.referencePolicy) } }
}

/**
 * Leaves out id, episode, revision and times, which insertShotRow and updateShotRow set
 * themselves.
 */
export function toShotContentRow(content: ShotSourceSnapshot): ShotContentRow {
  return {
    scene_id: content.sceneId,
    shot_index: content.index,
    prompt: content.prompt,
    dialogue: content.dialogue,
    camera_json: toJsonText(content.camera),
    emotion: content.emotion,
    duration_seconds: content.durationSeconds,
    generation_contract_json: toJsonText(content.generationContract),
    reference_policy_json: toJsonText(content.referencePolicy),
    status: content.status,
  }
}

/** Takes into the production shot what the script changed since the previous snapshot; what production changed stays. */
export function mergeCanonicalShotWithSource(
  canonicalRow: ShotRow,
  previous: ShotSourceSnapshot,
  next: ShotSourceSnapshot,
): ShotSourceSnapshot {
  const canonical = readShotContent(canonicalRow)
  // Camera and contract are compared as wholes: if production changed one camera setting, a
  // script's change to another one isn't taken over.
  const merge = <Key extends keyof ShotSourceSnapshot>(key: Key) => mergeField(canonical[key], previous[key], next[key])
  return {
    sceneId: merge('sceneId'),
    index: merge('index'),
    prompt: merge('prompt'),
    dialogue: merge('dialogue'),
    camera: merge('camera'),
    emotion: merge('emotion'),
    durationSeconds: merge('durationSeconds'),
    generationContract: merge('generationContract'),
    referencePolicy: {
      ...mergeReferencePolicy(
        normalizeReferencePolicy(canonical.referencePolicy),
        normalizeReferencePolicy(previous.referencePolicy),
        normalizeReferencePolicy(next.referencePolicy),
      ),
    },
    status: merge('status'),
  }
}

function mergeReferencePolicy(current: ReferencePolicy, previous: ReferencePolicy, next: ReferencePolicy): ReferencePolicy {
  const values = (policy: ReferencePolicy): JsonRecord => ({ ...policy })
  const [currentValues, previousValues, nextValues] = [values(current), values(previous), values(next)]
  // The union of all three key sets lets a key that only the script has just added take part. A
  // key that the script dropped and production left alone merges to undefined and is filtered out
  // below.
  const keys = Object.keys({ ...currentValues, ...previousValues, ...nextValues })
  const merged = keys
    .map((key) => [key, mergeField(currentValues[key], previousValues[key], nextValues[key])])
    .filter(([, value]) => value !== undefined)
  // The two lists must come after the spread, since they replace the whole-value result that the
  // loop produced for the same keys.
  return {
    ...Object.fromEntries(merged),
    characterRefs: mergeRevisionRefArray(current.characterRefs, previous.characterRefs, next.characterRefs),
    propRefs: mergeRevisionRefArray(current.propRefs, previous.propRefs, next.propRefs),
  }
}

/**
 * A script that changes its selection or its order decides both; otherwise production's order, additions and removals
 * stay.
 */
function mergeRevisionRefArray(
  current: readonly RevisionRef[],
  previous: readonly RevisionRef[],
  next: readonly RevisionRef[],
): RevisionRef[] {
  const ids = (refs: readonly RevisionRef[]) => refs.map(({ id }) => id)
  // The comparison includes order: from [a, b] to [b, a] is a change by the script, so its list
  // leads. With [a, b] in both snapshots, production's [b, c] keeps its order and its c.
  const selected = isEqual(ids(next), ids(previous)) ? current : next
  const find = (refs: readonly RevisionRef[], id: string) => refs.find((ref) => ref.id === id)
  // Each id appears once, with its reference merged on its own. A c that is new in the script is
  // undefined in the other two, so the script's c is taken; a c that only production has differs
  // from the undefined previous one and stays.
  return [...new Set(ids(selected))].flatMap((id) => mergeField(find(current, id), find(previous, id), find(next, id)) ?? [])
}

/** Where both sides changed a value, production's stays; the script workflows copy it back into the script. */
function mergeField<T>(canonical: T, previous: T, next: T): T {
  // With previous 5 and next 8, a canonical 5 becomes 8, but a canonical 6 stays 6. A null from
  // the script also replaces an unchanged value.
  return isEqual(canonical, previous) ? next : canonical
}
