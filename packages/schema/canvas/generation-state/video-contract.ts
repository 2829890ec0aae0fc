import { createDefaultShotGenerationContract, normalizeShotGenerationContract } from '../../production/shots/shot-generation-contract'
import type { ShotGenerationContract } from '../../production/shots/shot-generation-contract'
import { type JsonRecord, toList, toRecord, toText } from '../../record-reading'
import type { CanvasDocument } from '../canvas-document'
import { listOwnPromptSpeakers } from '../generation-inputs/own-prompt-speakers'
import { findVideoSourceShot } from '../generation-inputs/source-shot'

/**
 * The contract that a video is made and polished under. A video that belongs to no shot has none. A shot that was silent when its clip was
 * laid out may have got a line since.
 */
export function getVideoGenerationContractForGeneration(
  data: JsonRecord,
  document: Pick<CanvasDocument, 'windows'>,
): ShotGenerationContract | undefined {
  const hasSpeech = toText(toRecord(data.promptContext).dialogueOrNarration) !== '' || toList(data.speakingCharacterIds).length > 0
  const defaults = { hasSpeech, music: 'global_post' } as const
  const isShot = Boolean(data.sourceScriptWindowId || data.shotId)
  const contract =
    normalizeShotGenerationContract(data.generationContract, defaults) ??
    (isShot ? createDefaultShotGenerationContract(defaults) : undefined)
  const source = findVideoSourceShot(data, document)
  const speaks = source && (source.shot.generationContract?.audio.speech || listOwnPromptSpeakers(data, source).length > 0)
  return contract && speaks ? { ...contract, audio: { ...contract.audio, speech: true } } : contract
}
