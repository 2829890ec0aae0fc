import type { CanvasNode, VideoGenerationData } from '../node-data'
import { isOutdatedVideo } from '../video-order/outdated-video'
import { resolveMediaGenerationMode } from '../../generation/generation-mode'
import { DEFAULT_KIE_VIDEO_GENERATE_AUDIO, DEFAULT_KIE_VIDEO_MODEL, DEFAULT_KIE_VIDEO_RESOLUTION } from '../../generation/video-models'
import type { VideoGenerationParameters } from '../../generation/video-parameters'
import { setFields } from '../../production/set-fields'
import type { VideoAspectRatioId } from '../../production/shots/shot-generation-contract'
import { resolveScriptGenerationSelection } from '../generation-selection'
import type { ShotVideoBatch } from './shot-video-batch'
import { readOwnFormat, readStoryboardFormat } from './storyboard-format'
import { resolveFinishedVideoDurations, resolveScriptVideoDurationSettings } from './video-settings'

/** How a shot's video is made: as the batch says, or else as its node says, or else like the script's first video. */
export function resolveShotVideoSettings(
  batch: ShotVideoBatch,
  shot: { id: string; durationSeconds: number },
  node: CanvasNode<'video-generation'> | undefined,
  inherited: VideoGenerationData | undefined,
): VideoGenerationData {
  const { generationSettings, autoGenerate, keepsFinishedVideos, queuedShotIds, remadeShotIds, videoModelOverrides } = batch.options
  const existing = node?.data
  // What was set on a clip that isn't to be made now waits there for its next run.
  const isLeft = autoGenerate && queuedShotIds !== undefined && !queuedShotIds.includes(shot.id)
  const staysAsMade = existing?.status === 'complete' && !remadeShotIds?.includes(shot.id) && (isLeft || !isOutdatedVideo(node, batch))
  const isKept = staysAsMade && (isLeft || keepsFinishedVideos)
  const format = readStoryboardFormat(batch.document.windows, batch.scriptWindow.id, batch.options.aspectRatioId)
  const settings =
    generationSettings && (!existing || (autoGenerate && !isKept))
      ? chosenSettings(generationSettings, existing)
      : keptSettings(batch, existing, inherited, staysAsMade, format)
  const isOther = !staysAsMade && settings.aspectRatioId !== format
  const { videoDurationSeconds, cloudDurationSeconds } = staysAsMade
    ? resolveFinishedVideoDurations(existing, shot.durationSeconds)
    : resolveScriptVideoDurationSettings(existing, settings.generationMode, shot.durationSeconds)
  return {
    ...settings,
    ...(isOther && { aspectRatioSource: 'manual' }),
    videoModel: (!isKept && videoModelOverrides?.[shot.id]) || settings.videoModel,
    videoDurationSeconds,
    cloudDurationSeconds,
    videoDurationSource: existing?.videoDurationSource === 'manual' ? 'manual' : 'script',
  }
}

/** What the user has chosen for a batch, as a node holds it. */
export function chosenSettings(settings: VideoGenerationParameters, existing: VideoGenerationData | undefined) {
  const { cloudModelId, cloudResolution, ...others } = settings
  const hasOwnFormat = existing?.aspectRatioSource === 'manual'
  // What was chosen for the cloud stays for when the video goes back there.
  const leavesCloudChoices = existing && settings.generationMode !== 'cloud'
  return {
    ...others,
    aspectRatioId: (hasOwnFormat && existing.aspectRatioId) || settings.aspectRatioId,
    ...(!leavesCloudChoices && { cloudModelId, cloudResolution, ...(cloudModelId && { cloudModelSelectionSource: 'manual' as const }) }),
    voiceModeSelectionSource: 'manual',
    generationModeSelectionSource: 'manual',
  } satisfies VideoGenerationData
}

function keptSettings(
  batch: ShotVideoBatch,
  existing: VideoGenerationData | undefined,
  inherited: VideoGenerationData | undefined,
  staysAsMade: boolean,
  format: VideoAspectRatioId,
) {
  const known: VideoGenerationData = { ...inherited, ...setFields(existing ?? {}) }
  const { generationMode: scriptMode } = resolveScriptGenerationSelection(batch.scriptWindow.data, batch.defaultMode)
  const { cloudModelId, cloudModelSelectionSource, cloudResolution, voiceModeSelectionSource = 'default' } = known
  // A finished video was made in its mode. It would look out of date, and be bought again, if it followed a new default.
  const madeInMode = staysAsMade ? existing?.generationMode : undefined
  return {
    ...{ cloudModelId, cloudModelSelectionSource, cloudResolution, voiceModeSelectionSource },
    autoModel: known.autoModel ?? false,
    videoModel: known.videoModel ?? batch.routedVideoModel ?? DEFAULT_KIE_VIDEO_MODEL,
    videoResolution: known.videoResolution ?? DEFAULT_KIE_VIDEO_RESOLUTION,
    generateAudio: known.generateAudio ?? DEFAULT_KIE_VIDEO_GENERATE_AUDIO,
    voiceMode: (voiceModeSelectionSource === 'manual' && known.voiceMode) || 'voice_reference',
    aspectRatioId: (staysAsMade ? existing?.aspectRatioId : readOwnFormat(existing, format)) ?? format,
    generationMode: madeInMode ?? resolveMediaGenerationMode(existing ?? inherited ?? {}, scriptMode),
    generationModeSelectionSource:
      known.generationModeSelectionSource ?? batch.scriptWindow.data.generationModeSelectionSource ?? 'default',
  } satisfies VideoGenerationData
}
