import type { GeneratedScript, GeneratedScriptShot } from '../production/generated-script'
import { getGeneratedScriptShotVisiblePrompt } from '../prompts/writing/script-shot-prompt'
import { toRecord, toText } from '../record-reading'
import { isToldAlike } from '../scripts/prompt-sources/prompt-source'
import { isToldAsFilmed } from './filmed-shots'
import type { VideoGenerationData } from './node-data'
import { callTakeByPresentNames } from './take-names'
import { tellShot } from './video-order/told-shot'
import { readStoredOrder } from './video-order/video-order'

/**
 * What changes in a clip's data. A take that was made with former words of its shot has them again when it is shown again. Nobody has written them for the clip: it follows the
 * shot once that says something else than beside the take, and has them back when the shot says the same again.
 */
export function settleWordsOfTake(
  data: VideoGenerationData,
  { script, shot }: { script: GeneratedScript; shot: GeneratedScriptShot },
): Pick<VideoGenerationData, 'prompt' | 'promptSource' | 'shotBesideTake'> {
  const { videoBlobHash: blobHash = '', shotBesideTake, promptSource } = data
  const known = shotBesideTake?.blobHash === blobHash ? shotBesideTake : undefined
  const hasOwnWords = promptSource === 'user'
  const isOfTake = readMadeWith(data.generationSource).promptSource === 'script' && (hasOwnWords ? isToldAsFilmed(data, script) : known)
  if (blobHash === '' || !isOfTake) return { shotBesideTake: undefined }
  const present = { blobHash, prompt: getGeneratedScriptShotVisiblePrompt(shot), told: tellShot(shot) }
  const isToldSame = known?.told !== undefined && present.told !== undefined && isToldAlike(known.told, present.told)
  if (known && known.prompt !== present.prompt && !isToldSame) return { promptSource: 'script' }
  return { ...(!hasOwnWords && { prompt: readWordsOfTake(data, script), promptSource: 'user' }), shotBesideTake: present }
}

function readWordsOfTake({ generatedOrder, generationSource }: VideoGenerationData, script: GeneratedScript): string {
  const order = readStoredOrder(generatedOrder)
  const source = order ? callTakeByPresentNames({ order, source: generationSource }, script).source : generationSource
  return toText(readMadeWith(source).prompt)
}

const readMadeWith = (generationSource: unknown) => toRecord(toRecord(generationSource).nodeGenerationSettings)
