import { isEqual } from '../is-equal'
import { readString, toList, toRecord, toText } from '../record-reading'
import { setFields } from './set-fields'
import { normalizeStyleOverride, type WorldStyleOverride } from './styles/world-style'

/** A world entity, locked to one of its revisions or, without a revision, as it currently is. */
export interface RevisionRef {
  id: string
  revision?: number
}

/** What of its world a generation must look at. Within a list an entity occurs once. */
export interface ReferencePolicy {
  characterRefs: RevisionRef[]
  sceneRef?: RevisionRef
  propRefs: RevisionRef[]
  styleProfileId?: string
  styleOverride?: WorldStyleOverride
  /** A storyboard guide board. */
  motionBoardBlobHash?: string
  /** The character whose voice is locked to a revision. */
  voiceProfileRef?: RevisionRef
}

export type ShotReferenceStyle = Pick<ReferencePolicy, 'styleProfileId' | 'styleOverride'>

/** Keys that this record doesn't name stay: the script workflows keep notes of their own in a policy. */
export function normalizeReferencePolicy(value: unknown): ReferencePolicy {
  const { characterRefs, sceneRef, propRefs, styleProfileId, styleOverride, motionBoardBlobHash, voiceProfileRef, ...others } =
    toRecord(value)
  const policy = setFields<ReferencePolicy>({
    characterRefs: readRevisionRefs(characterRefs),
    sceneRef: readRevisionRef(sceneRef),
    propRefs: readRevisionRefs(propRefs),
    styleProfileId: toText(styleProfileId) || undefined,
    styleOverride: normalizeStyleOverride(styleOverride),
    motionBoardBlobHash: toText(motionBoardBlobHash) || undefined,
    voiceProfileRef: readRevisionRef(voiceProfileRef),
  })
  return { ...policy, ...others }
}

/** The lists are united; of everything else the first policy that has one decides. */
export function mergeShotReferencePolicies(...policies: (ReferencePolicy | null | undefined)[]): ReferencePolicy {
  const given = policies.filter((policy) => policy !== null && policy !== undefined)
  const styled = given.find((policy) => policy.styleOverride || policy.styleProfileId)
  return setFields<ReferencePolicy>({
    characterRefs: uniteRevisionRefs(given.flatMap((policy) => policy.characterRefs)),
    sceneRef: given.find((policy) => policy.sceneRef)?.sceneRef,
    propRefs: uniteRevisionRefs(given.flatMap((policy) => policy.propRefs)),
    styleProfileId: styled?.styleProfileId,
    styleOverride: styled?.styleOverride,
    motionBoardBlobHash: given.find((policy) => policy.motionBoardBlobHash)?.motionBoardBlobHash,
    voiceProfileRef: given.find((policy) => policy.voiceProfileRef)?.voiceProfileRef,
  })
}

/** The policy without what the removed one contributed to it. */
export function removeShotReferencePolicy<T extends ReferencePolicy | null | undefined>(
  policy: T,
  removed: ReferencePolicy | null | undefined,
): T | ReferencePolicy {
  if (!policy || !removed) return policy
  const without = (refs: RevisionRef[], gone: RevisionRef[]) => refs.filter((ref) => !gone.some(({ id }) => id === ref.id))
  return setFields<ReferencePolicy>({
    ...policy,
    characterRefs: without(policy.characterRefs, removed.characterRefs),
    sceneRef: policy.sceneRef?.id === removed.sceneRef?.id ? undefined : policy.sceneRef,
    propRefs: without(policy.propRefs, removed.propRefs),
    styleProfileId: policy.styleProfileId === removed.styleProfileId ? undefined : policy.styleProfileId,
    styleOverride: isEqual(policy.styleOverride, removed.styleOverride) ? undefined : policy.styleOverride,
    motionBoardBlobHash: policy.motionBoardBlobHash === removed.motionBoardBlobHash ? undefined : policy.motionBoardBlobHash,
    voiceProfileRef: policy.voiceProfileRef?.id === removed.voiceProfileRef?.id ? undefined : policy.voiceProfileRef,
  })
}

export function withShotReferenceStyle(policy: ReferencePolicy | null | undefined, style: ShotReferenceStyle): ReferencePolicy {
  return setFields<ReferencePolicy>({
    ...policy,
    characterRefs: policy?.characterRefs ?? [],
    propRefs: policy?.propRefs ?? [],
    styleProfileId: style.styleProfileId,
    styleOverride: style.styleOverride,
  })
}

/** References joined with bare ids: the last reference to an entity decides its revision, the first its place. */
export function mergeRevisionRefs(refs: readonly RevisionRef[] | undefined, ids: readonly string[] | undefined): RevisionRef[] {
  const byId = new Map((refs ?? []).map((ref) => [ref.id, ref]))
  for (const id of ids ?? []) if (!byId.has(id)) byId.set(id, { id })
  return [...byId.values()]
}

/** One reference an entity: the first, which comes from the policy that takes precedence. */
export function uniteRevisionRefs(refs: readonly RevisionRef[]): RevisionRef[] {
  const byId = new Map<string, RevisionRef>()
  for (const ref of refs) if (!byId.has(ref.id)) byId.set(ref.id, ref)
  return [...byId.values()]
}

function readRevisionRefs(value: unknown): RevisionRef[] {
  return uniteRevisionRefs(toList(value).flatMap((item) => readRevisionRef(item) ?? []))
}

export function readRevisionRef(value: unknown): RevisionRef | undefined {
  const id = readString(value, 'id')
  if (id === undefined) return undefined
  const { revision } = toRecord(value)
  return typeof revision === 'number' && Number.isSafeInteger(revision) && revision > 0 ? { id, revision } : { id }
}
