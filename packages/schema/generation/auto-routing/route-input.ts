import type { VideoVoiceMode } from '../../prompts/video/runtime-contract'
import type { ReferenceCounts } from '../cloud-video-options'
import { analyzeVideoAutoComplexity, asksForNativeSound } from './complexity'

/** What is being generated. */
export interface VideoAutoRouteInput {
  prompt?: string | undefined
  /** Goes before the requested duration. */
  durationSeconds?: number | undefined
  referenceCounts?: Partial<ReferenceCounts> | undefined
  speakingCharacterCount?: number | undefined
  timelineSegmentCount?: number | undefined
  /** An existing video is extended or edited. */
  requiresVideoOperation?: boolean | undefined
  /** What the cloud bills, where it differs from what is asked for. */
  pricedOutputSeconds?: number | undefined
  inputVideoSeconds?: number | undefined
  pricedAspectRatio?: string | undefined
  /** It couldn't be put together, so there is no route. */
  unavailable?: boolean | undefined
  /** One for each shot of a batch; the fields above then sum the batch up. */
  batchInputs?: readonly VideoAutoRouteInput[] | undefined
}

export interface VideoAutoRouteRequest<Model> {
  models: readonly Model[]
  resolution?: string | undefined
  durationSeconds: number
  aspectRatio: string
  generateAudio: boolean
  voiceMode: VideoVoiceMode
  input?: VideoAutoRouteInput | undefined
}

/** One video that the chosen model has to make. */
export interface RouteUnit extends VideoAutoRouteInput {
  durationSeconds: number
  counts: ReferenceCounts
}

/** The request as both routers see it. */
export interface RouteDemand extends RouteUnit {
  units: RouteUnit[]
  /** From 0 to 8. */
  complexity: number
  wantsNativeSound: boolean
  usesVoiceReferences: boolean
}

export function readRouteDemand(request: VideoAutoRouteRequest<unknown>): RouteDemand | undefined {
  const { input = {}, generateAudio, voiceMode } = request
  const inputs = input.batchInputs ?? [input]
  if (input.unavailable || inputs.length === 0 || inputs.some(({ unavailable }) => unavailable)) return undefined
  const whole = toUnit(input, request.durationSeconds)
  return {
    ...whole,
    units: inputs.map((unit) => toUnit(unit, whole.durationSeconds)),
    complexity: analyzeVideoAutoComplexity(whole),
    wantsNativeSound: generateAudio && voiceMode === 'model_native' && asksForNativeSound(whole),
    usesVoiceReferences: generateAudio && voiceMode === 'voice_reference' && whole.counts.audio > 0,
  }
}

/** Callers count only the references that they will send, so the audio switch and the voice mode are already taken into account. */
function toUnit(input: VideoAutoRouteInput, requestedSeconds: number): RouteUnit {
  const { durationSeconds = 0, referenceCounts: { image, video, audio } = {} } = input
  const count = (value = 0) => Math.max(0, Math.floor(value) || 0)
  return {
    ...input,
    durationSeconds: Number.isInteger(durationSeconds) && durationSeconds > 0 ? durationSeconds : requestedSeconds,
    counts: { image: count(image), video: count(video), audio: count(audio) },
  }
}
