import { createDefaultShotGenerationContract, normalizeShotGenerationContract } from '../../production/shots/shot-generation-contract'
import type { ShotGenerationContract } from '../../production/shots/shot-generation-contract'
import { type JsonRecord, toList, toRecord, toText } from '../../record-reading'

/** The contract that a video is made and polished under. A video that belongs to no shot has none. */
export function getVideoGenerationContractForGeneration(data: JsonRecord): ShotGenerationContract | undefined {
  const hasSpeech = toText(toRecord(data.promptContext).dialogueOrNarration) !== '' || toList(data.speakingCharacterIds).length > 0
  const defaults = { hasSpeech, music: 'global_post' } as const
  const isShot = Boolean(data.sourceScriptWindowId || data.shotId)
  return (
    normalizeShotGenerationContract(data.generationContract, defaults) ??
    (isShot ? createDefaultShotGenerationContract(defaults) : undefined)
  )
}
