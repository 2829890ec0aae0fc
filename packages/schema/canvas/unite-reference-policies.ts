import { mergeShotReferencePolicies, type ReferencePolicy, type RevisionRef } from '../production/reference-policy'
import { setFields } from '../production/set-fields'
import { type JsonRecord, toTexts } from '../record-reading'

const NO_REFERENCES: Record<keyof ReferencePolicy, undefined> = {
  characterRefs: undefined,
  sceneRef: undefined,
  propRefs: undefined,
  styleProfileId: undefined,
  styleOverride: undefined,
  motionBoardBlobHash: undefined,
  voiceProfileRef: undefined,
}

/** The union of the policies as the new policy of a node, which keeps the notes that others have written into the current one. */
export function uniteReferencePolicies(
  current: ReferencePolicy | undefined,
  ...policies: (ReferencePolicy | undefined)[]
): ReferencePolicy {
  return setFields({ ...current, ...NO_REFERENCES, ...mergeShotReferencePolicies(...policies) })
}

/** References to the same entities as a known policy's get its revisions. */
export function pinReferenceRevisions<T extends ReferencePolicy>(policy: T, known: ReferencePolicy | undefined): T {
  if (!known) return policy
  const refs = [...known.characterRefs, ...known.propRefs, ...(known.sceneRef ? [known.sceneRef] : [])]
  const pin = (ref: RevisionRef) => refs.find(({ id, revision }) => id === ref.id && revision !== undefined) ?? ref
  return setFields({
    ...policy,
    characterRefs: policy.characterRefs.map(pin),
    propRefs: policy.propRefs.map(pin),
    sceneRef: policy.sceneRef && pin(policy.sceneRef),
  })
}

/** What a shot's video refers to under a prompt of the user's: the shot's entities first, but the scene that the user named. */
export function leadWithShot(shot: ReferencePolicy, mentioned: ReferencePolicy | undefined): ReferencePolicy {
  return setFields({ ...mergeShotReferencePolicies(shot, mentioned), sceneRef: mentioned?.sceneRef ?? shot.sceneRef })
}

/** For a clip: where its place was removed, another one counts that the user has connected. */
export function withoutRemovedPlace<T extends ReferencePolicy>(policy: T, clip: JsonRecord | undefined): T {
  const { sceneRef } = policy
  return sceneRef && toTexts(clip?.removedEntityIds).includes(sceneRef.id) ? setFields({ ...policy, sceneRef: undefined }) : policy
}
