import { totalReferences } from '../cloud-video-options'
import { hasSeveralBeats, hasSpeech, isLong } from './complexity'
import type { RouteDemand } from './route-input'

export type VideoAutoRouteReason =
  | 'image_reference'
  | 'native_audio'
  | 'multimodal'
  | 'long_duration'
  | 'references'
  | 'speech'
  | 'economy'
  | 'speed'
  | 'complex'
  | 'balanced'
  | 'quality'

export const WAN_3 = /wan[-_/ ]?3/i
export const SEEDANCE_25 = /seedance[-_/ ]?2[-_/ ]?5/i
const HAPPY_HORSE = /happyhorse|video-model-3/i
const HAILUO = /hailuo[-_/ ]?h3/i
const BASELINE = /video-model-1|seedance[-_/ ]?2(?!\d)/i

/** Each from 0 to 100. */
type Profile = [
  economy: number,
  speed: number,
  quality: number,
  instruction: number,
  general: number,
  advancedControl: number,
  imageReference: number,
  videoReference: number,
  multimodal: number,
  nativeAudio: number,
  narrative: number,
]

/** The first that matches the model's id counts. */
const PROFILES: [RegExp, Profile][] = [
  [HAPPY_HORSE, [65, 70, 85, 75, 70, 55, 100, 0, 25, 95, 45]],
  [/^(?!.*turbo).*hailuo[-_/ ]?h3/i, [55, 55, 95, 100, 65, 78, 95, 70, 85, 100, 70]],
  [/hailuo[-_/ ]?h3.*turbo|h3[-_/ ]?turbo/i, [85, 100, 78, 82, 76, 65, 85, 80, 90, 95, 55]],
  [WAN_3, [65, 65, 90, 95, 65, 85, 95, 100, 100, 95, 100]],
  [SEEDANCE_25, [20, 45, 100, 100, 95, 100, 95, 90, 95, 95, 100]],
  [/mini/i, [100, 80, 55, 55, 60, 40, 75, 65, 65, 65, 30]],
  [/fast/i, [75, 100, 72, 70, 80, 60, 80, 75, 75, 70, 40]],
  [BASELINE, [45, 60, 100, 90, 100, 70, 90, 85, 85, 80, 60]],
  [/turbo/i, [90, 90, 65, 65, 70, 50, 70, 65, 65, 65, 45]],
]
const UNKNOWN_PROFILE: Profile = [50, 60, 75, 75, 75, 70, 75, 75, 75, 75, 70]

/** `cost` is 100 for the cheapest candidate and 0 for the dearest; `headroom` tells how much more the model could take. */
export function scoreModelProfile(modelId: string, demand: RouteDemand, cost: number, headroom: number): number {
  const [economy, speed, quality, instruction, general, control, imageReference, videoReference, multimodal, nativeAudio, narrative] =
    videoModelProfile(modelId)
  const { complexity, counts } = demand
  const isNarrative = isLong(demand) || hasSeveralBeats(demand)
  const terms: [applies: boolean | undefined, points: number][] = [
    [complexity === 0, cost * 0.48 + speed * 0.15 + quality * 0.08 + instruction * 0.04 + economy * 0.25],
    [complexity === 1, cost * 0.3 + speed * 0.35 + quality * 0.12 + instruction * 0.08],
    [complexity === 2 || complexity === 3, cost * 0.18 + speed * 0.18 + quality * 0.32 + instruction * 0.25],
    [complexity >= 4, cost * 0.03 + speed * 0.05 + quality * 0.38 + instruction * 0.42],
    [complexity >= 2 && complexity <= 4 && totalReferences(counts) === 0 && !isNarrative, general * 0.3],
    [complexity >= 5, control * 0.25],
    [hasOnlyImages(demand), imageReference * 0.35],
    [hasMovingMedia(demand), multimodal * 0.4],
    [counts.video > 0, videoReference * 0.4],
    [demand.wantsNativeSound && counts.audio === 0, nativeAudio * (complexity <= 2 ? 0.3 : 0.12)],
    [demand.usesVoiceReferences, multimodal * 0.1],
    [isNarrative, narrative * 0.45],
    [demand.requiresVideoOperation, multimodal * 0.3 + instruction * 0.15],
  ]
  return terms.reduce((score, [applies, points]) => (applies ? score + points : score), headroom * 0.04)
}

export function resolveCandidateReason(modelId: string, demand: RouteDemand): VideoAutoRouteReason {
  const { complexity, counts } = demand
  if (HAPPY_HORSE.test(modelId) && hasOnlyImages(demand)) return 'image_reference'
  if (HAILUO.test(modelId) && demand.wantsNativeSound) return 'native_audio'
  if (WAN_3.test(modelId) && hasMovingMedia(demand)) return 'multimodal'
  if (isLong(demand)) return 'long_duration'
  if (counts.video > 0 || totalReferences(counts) >= 4) return 'references'
  if (hasSpeech(demand)) return 'speech'
  if (/mini/i.test(modelId)) return 'economy'
  if (/fast|turbo/i.test(modelId)) return 'speed'
  if (SEEDANCE_25.test(modelId) || WAN_3.test(modelId)) return complexity >= 4 ? 'complex' : 'balanced'
  if (BASELINE.test(modelId)) return 'quality'
  if (complexity >= 4) return 'complex'
  return complexity <= 1 ? 'economy' : 'balanced'
}

function videoModelProfile(modelId: string): Profile {
  return PROFILES.find(([pattern]) => pattern.test(modelId))?.[1] ?? UNKNOWN_PROFILE
}

const hasMovingMedia = ({ counts }: RouteDemand) => counts.video + counts.audio > 0
const hasOnlyImages = (demand: RouteDemand) => demand.counts.image > 0 && !hasMovingMedia(demand)
