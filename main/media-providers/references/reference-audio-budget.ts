import type { VideoGenerationRequest, VideoReference } from '#schema/generation/media-requests'
import type { StoredAsset } from '#schema/records/stored-asset'
import type { LocalStore } from '../../store'
import { allVideoReferences } from '../request-values'
import { prepareKieReferenceAudio } from './reference-audio'
import { inferReferenceMediaKind, referenceIdentity } from './reference-media'

/** Providers take 15 seconds in all. The rest is room for the padding of ten MP3s. */
const SEEDANCE_REFERENCE_AUDIO_TOTAL_BUDGET_SECONDS = 14.4

/** Shares the seconds among the voices of a request and cuts the clips to their share, or removes those that it has no use for. */
export async function prepareSeedanceReferenceAudioBudget<Request extends VideoGenerationRequest>(
  request: Request,
  store: LocalStore,
): Promise<Request> {
  const { voiceMode = 'voice_reference' } = request
  const usesVoices = request.generateAudio !== false && voiceMode !== 'model_native'
  const voices = usesVoices ? allVideoReferences(request).filter(isAudioReference) : []
  const count = new Set(voices.map(referenceIdentity)).size
  const share = SEEDANCE_REFERENCE_AUDIO_TOTAL_BUDGET_SECONDS / count
  const hashes = new Set(voices.flatMap(({ blobHash }) => blobHash?.trim() || []))
  const clips = new Map(await Promise.all([...hashes].map(async (hash) => [hash, await storeCutClip(hash, share, store)] as const)))

  function budget(reference: VideoReference): VideoReference[] {
    if (!isAudioReference(reference)) return [reference]
    if (!usesVoices) return []
    const clip = clips.get(reference.blobHash?.trim() ?? '')
    return [clip ? pointAtClip(reference, clip) : reference]
  }

  return {
    ...request,
    voiceMode,
    referenceImages: request.referenceImages?.flatMap(budget),
    referenceMedia: request.referenceMedia?.flatMap(budget),
    generationSource: {
      ...request.generationSource,
      voiceMode,
      referenceAudioBudgetSeconds: SEEDANCE_REFERENCE_AUDIO_TOTAL_BUDGET_SECONDS,
      referenceAudioCount: count,
      ...(count > 0 && { referenceAudioPerItemBudgetSeconds: share }),
    },
  }
}

function isAudioReference(reference: VideoReference): boolean {
  return inferReferenceMediaKind(reference) === 'audio'
}

/** Null for a clip that is short enough. One that is missing is left for the provider's adapter to refuse. */
async function storeCutClip(originalBlobHash: string, seconds: number, store: LocalStore): Promise<StoredAsset | null> {
  const file = store.blobs.getAssetFile(originalBlobHash)
  const cut = file && (await prepareKieReferenceAudio(file.filePath, seconds))
  if (!cut) return null
  return store.assets.storeGeneratedMedia({
    kind: 'audio',
    content: cut.data,
    mimeType: 'audio/mpeg',
    fileName: `seedance-voice-reference-${seconds.toFixed(2)}s.mp3`,
    durationSeconds: Math.min(cut.sourceSeconds ?? seconds, seconds),
    generationSource: { source: 'seedance_reference_audio_budget', originalBlobHash, maxDurationSeconds: seconds },
  })
}

/** The clip is an input of this task, not an attachment of the world. */
function pointAtClip(reference: VideoReference, { blobHash, mimeType, fileName, sizeBytes }: StoredAsset): VideoReference {
  const kept = Object.entries(reference).filter(([field]) => field !== 'url' && !field.startsWith('world'))
  return { ...Object.fromEntries(kept), blobHash, mimeType, fileName, sizeBytes }
}
