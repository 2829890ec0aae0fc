import { awaitsResult } from '#schema/canvas/generation-state/index'
import type { CanvasNode, VideoGenerationData } from '#schema/canvas/node-data'
import { isOutdatedVideo } from '#schema/canvas/video-order/outdated-video'
import type { OrderSurroundings } from '#schema/canvas/video-order/planned-order'
import type { CloudGenerationAccount } from '#schema/generation/cloud-account'
import { resolveCloudVideoDuration, resolveCloudVideoModel, resolveCloudVideoResolution } from '#schema/generation/cloud-video-options'
import { DEFAULT_VIDEO_ASPECT_RATIO_ID } from '#schema/generation/media-aspect-ratios'
import type { GenerationMode } from '#schema/generation/media-requests'
import { estimateVideoRun } from '#schema/generation/run-estimates'
import type { VideoCreditInput } from '#schema/generation/video-billing'
import type { VideoGenerationParameters } from '#schema/generation/video-parameters'
import type { GeneratedScriptShot } from '#schema/production/generated-script'
import { chosenSettings } from '#schema/canvas/script-videos/shot-video-settings'
import { resolveFinishedVideoDurations, resolveScriptVideoDurationSettings } from '#schema/canvas/script-videos/video-settings'

export interface ScriptVideoCreditEstimate {
  cloudTasks: number
  localTasks: number
  /** Null when one of the cloud's shots has no price. */
  estimated: number | null
  balance: number | null
  pricingUnavailable: boolean
  /** The cloud's shots that have a price. No other may be bought. */
  byShotId: Record<string, number>
}

type VideoNode = CanvasNode<'video-generation'>

interface Batch {
  canvas: OrderSurroundings
  shots: readonly GeneratedScriptShot[]
  existingBySourceShotId: ReadonlyMap<string, VideoNode>
  fallbackGenerationMode: GenerationMode
  cloudAccount?: Pick<CloudGenerationAccount, 'videoModels' | 'balanceCredits'> | undefined
  generationSettings?: VideoGenerationParameters | undefined
  keepsFinishedVideos?: boolean | undefined
  remadeShotIds?: readonly string[] | undefined
  videoCreditInputsByShotId?: ReadonlyMap<string, VideoCreditInput> | undefined
}

export function estimateScriptVideoCredits(batch: Batch): ScriptVideoCreditEstimate {
  const { existingBySourceShotId: existing, generationSettings: settings, fallbackGenerationMode: fallbackMode } = batch
  const due = batch.shots.filter((shot) => batch.remadeShotIds?.includes(shot.id) || isShotVideoDue(shot, existing.get(shot.id), batch))
  const inCloud = due.filter(({ id }) => (settings?.generationMode ?? existing.get(id)?.data.generationMode ?? fallbackMode) === 'cloud')
  const priced = inCloud.flatMap((shot) => {
    const credits = priceShot(shot, batch)
    return credits === undefined ? [] : [[shot.id, credits] as const]
  })
  const pricingUnavailable = priced.length < inCloud.length
  return {
    cloudTasks: inCloud.length,
    localTasks: due.length - inCloud.length,
    estimated: pricingUnavailable ? null : priced.reduce((sum, [, credits]) => sum + credits, 0),
    balance: batch.cloudAccount?.balanceCredits ?? null,
    pricingUnavailable,
    byShotId: Object.fromEntries(priced),
  }
}

/** Whether a batch would order the shot's video. All that it makes has its settings, so none is due for others that only its node has. */
export function isShotVideoDue(
  shot: GeneratedScriptShot,
  node: VideoNode | undefined,
  { generationSettings, keepsFinishedVideos, canvas }: Pick<Batch, 'generationSettings' | 'keepsFinishedVideos' | 'canvas'>,
): boolean {
  if (node?.data.status !== 'complete') return !node || !awaitsResult(node.data)
  const { videoDurationSeconds, cloudDurationSeconds } = resolveFinishedVideoDurations(node.data, shot.durationSeconds)
  const lasts = node.data.videoDurationSeconds === videoDurationSeconds && node.data.cloudDurationSeconds === cloudDurationSeconds
  const isOutdatedWith = (settings?: VideoGenerationData) =>
    // A node that stays as it is has been judged before.
    isOutdatedVideo(
      !settings && lasts ? node : { ...node, data: { ...node.data, ...settings, videoDurationSeconds, cloudDurationSeconds } },
      canvas,
    )
  if (!generationSettings) return isOutdatedWith()
  return (!keepsFinishedVideos || isOutdatedWith()) && isOutdatedWith(chosenSettings(generationSettings, node.data))
}

function priceShot(shot: GeneratedScriptShot, batch: Batch): number | undefined {
  const { generationSettings: settings, cloudAccount } = batch
  const data = batch.existingBySourceShotId.get(shot.id)?.data
  const seconds = resolveScriptVideoDurationSettings(data, 'cloud', shot.durationSeconds).cloudDurationSeconds
  const model = resolveCloudVideoModel(cloudAccount?.videoModels, settings?.cloudModelId ?? data?.cloudModelId, seconds)
  if (!model) return undefined
  const order = {
    resolution: resolveCloudVideoResolution(model, settings?.cloudResolution ?? data?.cloudResolution) ?? undefined,
    durationSeconds: resolveCloudVideoDuration(model, seconds),
    aspectRatio: (settings ? chosenSettings(settings, data) : data)?.aspectRatioId ?? DEFAULT_VIDEO_ASPECT_RATIO_ID,
  }
  const input = batch.videoCreditInputsByShotId?.get(shot.id) ?? { inputVideoSeconds: 0 }
  // An operation is priced by the shape of its source, so an unknown one has no price.
  const billed: VideoCreditInput = data?.videoOperation ? { ...input, sourceAspectRatio: input.sourceAspectRatio ?? 'unsupported' } : input
  return estimateVideoRun(model, order, billed)?.credits
}
