import type { z } from 'zod'
import {
  normalizeReferencePolicy,
  type ReferencePolicy,
  removeShotReferencePolicy,
  type RevisionRef,
} from '#schema/production/reference-policy'
import { setFields } from '#schema/production/set-fields'
import type { ShotRecord } from '#schema/production/shots/shot'
import { createDefaultShotGenerationContract, type ShotGenerationContract } from '#schema/production/shots/shot-generation-contract'
import { inferScriptSpeechMode } from '#schema/production/voices/speech-mode'
import type { WorldBundle } from '#schema/records/world'
import type { generationContract } from '../input-fragments'

/** Which of its World's characters, scenes, props and styles a shot is made with. */
export interface ShotAssemblyPolicy extends Pick<ReferencePolicy, 'motionBoardBlobHash' | 'styleProfileId' | 'styleOverride'> {
  characterIds: string[]
  sceneId: string | null
  propIds: string[]
}

type Entities = readonly { id: string; revision: number }[] | undefined

/** With a World, only what that World still holds. Empty without a shot. */
export function normalizeShotPolicy(shot: ShotRecord | undefined, bundle: WorldBundle | null): ShotAssemblyPolicy {
  const { characterRefs, sceneRef, propRefs, motionBoardBlobHash, styleProfileId, styleOverride } = normalizeReferencePolicy(
    shot?.referencePolicy,
  )
  const held = (ids: string[], entities: Entities) => ids.filter((id) => !entities || entities.some((entity) => entity.id === id))
  const idsOf = (refs: RevisionRef[]) => refs.map(({ id }) => id)
  const sceneId = sceneRef?.id ?? shot?.sceneId
  return {
    characterIds: held(idsOf(characterRefs), bundle?.characters),
    sceneId: held(sceneId ? [sceneId] : [], bundle?.scenes)[0] ?? null,
    propIds: held(idsOf(propRefs), bundle?.props),
    ...setFields({ motionBoardBlobHash, styleProfileId, styleOverride }),
  }
}

/** What an agent lists for a shot, without what its prompt alone names. */
export const readListedReferences = ({ referencePolicy }: ShotRecord): ReferencePolicy =>
  removeShotReferencePolicy(normalizeReferencePolicy(referencePolicy), normalizeReferencePolicy(referencePolicy.namedInPrompt))

/** The characters whom an agent lists as seen in a shot. */
export const listSeenCharacters = (shot: ShotRecord): string[] => readListedReferences(shot).characterRefs.map(({ id }) => id)

/** In the form that video nodes hold, with the entities' present revisions. */
export function toShotReferencePolicy(
  { characterIds, sceneId, propIds, ...style }: ShotAssemblyPolicy,
  bundle: WorldBundle | null,
): ReferencePolicy {
  const refer = (id: string, entities: Entities) => setFields({ id, revision: entities?.find((entity) => entity.id === id)?.revision })
  return {
    characterRefs: characterIds.map((id) => refer(id, bundle?.characters)),
    ...(sceneId && { sceneRef: refer(sceneId, bundle?.scenes) }),
    propRefs: propIds.map((id) => refer(id, bundle?.props)),
    ...style,
  }
}

/** A style profile that the request names switches the shot's own style off. */
export function chooseStyle(
  policy: ShotAssemblyPolicy,
  styleProfileId: string | undefined,
): Pick<ShotAssemblyPolicy, 'styleProfileId' | 'styleOverride'> {
  return styleProfileId
    ? { styleProfileId, styleOverride: undefined }
    : { styleProfileId: policy.styleProfileId, styleOverride: policy.styleOverride }
}

type ContractParts = z.output<typeof generationContract>
type Spoken = Pick<ShotRecord, 'dialogue' | 'generationContract'>

/** Agents give the parts that matter to them. */
export function completeContract(
  { audio, continuity, transition, dependency }: ContractParts,
  stored: ShotGenerationContract,
): ShotGenerationContract {
  const join = (side: keyof ShotGenerationContract['transition']) => {
    const { type } = stored.transition[side]
    return transition?.[side] ? { type, ...transition[side] } : stored.transition[side]
  }
  return {
    audio: { ...stored.audio, ...audio },
    continuity: { ...stored.continuity, ...continuity },
    transition: { incoming: join('incoming'), outgoing: join('outgoing') },
    dependency: dependency ?? stored.dependency,
  }
}

/** What an agent has written of a shot, with its whole contract. One that was planned without a line has no speech until it gets one. */
export function settleContract<Written extends Partial<Pick<Spoken, 'dialogue'>> & { generationContract?: ContractParts | null }>(
  written: Written,
  shot: Spoken = { dialogue: null, generationContract: null },
) {
  const { dialogue = shot.dialogue, generationContract: given } = written
  const isFirstLine = inferScriptSpeechMode(dialogue) !== 'none' && inferScriptSpeechMode(shot.dialogue) === 'none'
  const { generationContract: stored } = shot
  const contract = stored && isFirstLine ? { ...stored, audio: { ...stored.audio, speech: true } } : stored
  const changed = contract === stored ? undefined : contract
  const settled = given ? completeContract(given, shotContract({ dialogue, generationContract: contract })) : given
  return { ...written, generationContract: settled === undefined ? changed : settled }
}

export function shotContract({ generationContract: contract, dialogue }: Spoken): ShotGenerationContract {
  return contract ?? createDefaultShotGenerationContract({ hasSpeech: Boolean(dialogue?.trim()), music: 'global_post' })
}
