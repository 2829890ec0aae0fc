import { isOneOf, isRecord } from '../record-reading'
import { KIE_VIDEO_MODELS, VOLCENGINE_SEEDANCE_25_MODEL } from './video-models'

export const VIDEO_OPERATION_MODES = ['edit', 'extend', 'local_edit'] as const
export type VideoOperationMode = (typeof VIDEO_OPERATION_MODES)[number]

/** Work on an existing video, in place of making one from nothing. */
export interface VideoOperation {
  mode: VideoOperationMode
  /** One of the request's video references. */
  sourceBlobHash: string
  /** Keep what the user didn't ask to change. */
  preserveOtherContent: boolean
  /** Only for "extend". */
  direction?: 'forward' | 'backward'
}

export const SEEDANCE_25_CLOUD_MODEL_ID = 'video-model-seedance-2-5'
/** The cloud's model that can edit the rehearsal of a stage. */
export const DIRECTOR_STAGE_NATIVE_EDIT_CLOUD_MODEL_ID = SEEDANCE_25_CLOUD_MODEL_ID

const CLOUD_MODELS = [
  'video-model-1',
  'video-model-seedance-2-fast',
  'video-model-seedance-2-mini',
  DIRECTOR_STAGE_NATIVE_EDIT_CLOUD_MODEL_ID,
  'video-model-wan-3-0',
]
const VOLCENGINE_MODEL = /^doubao-seedance-2-(?:0|0-fast|0-mini|5)-\d+$/

const PRESERVATION = '尽量保持未要求修改的人物身份、背景、画风和动作连续性；保留要求不覆盖明确修改要求，也不限制续写中的新动作。'

export function parseVideoOperation(value: unknown): VideoOperation | undefined {
  if (value === undefined || value === null) return undefined
  if (!isRecord(value)) throw new Error('[VIDEO_OPERATION_INVALID] Invalid video operation.')
  const { mode, sourceBlobHash, preserveOtherContent, direction } = value
  if (!isOneOf(VIDEO_OPERATION_MODES, mode)) throw new Error('[VIDEO_OPERATION_INVALID] Invalid video operation mode.')
  if (typeof sourceBlobHash !== 'string' || !/^sha256:[\da-f]{64}$/.test(sourceBlobHash)) {
    throw new Error('[VIDEO_OPERATION_SOURCE_REQUIRED] Select the original video before submitting.')
  }
  if (typeof preserveOtherContent !== 'boolean') throw new Error('[VIDEO_OPERATION_INVALID] Invalid video preservation setting.')
  if (mode !== 'extend') return { mode, sourceBlobHash, preserveOtherContent }
  if (direction !== 'forward' && direction !== 'backward') throw new Error('[VIDEO_OPERATION_INVALID] Select a continuation direction.')
  return { mode, sourceBlobHash, preserveOtherContent, direction }
}

export function supportsVideoOperationModel(model: string): boolean {
  return CLOUD_MODELS.includes(model) || VOLCENGINE_MODEL.test(model) || isOneOf(KIE_VIDEO_MODELS, model)
}

/** Whether a model can edit the rehearsal of a stage. */
export function canEditRehearsal(model: string): boolean {
  return model === DIRECTOR_STAGE_NATIVE_EDIT_CLOUD_MODEL_ID || model === VOLCENGINE_SEEDANCE_25_MODEL
}

export function isWanVideoModel(model: string): boolean {
  return model.includes('wan')
}

/** How many seconds long the source may be. */
export function videoOperationSourceLimits(model: string, mode: VideoOperationMode): { min: number; max: number } {
  const [toExtend, toEdit] = isWanVideoModel(model) ? [1, 2] : [2, 4]
  return { min: mode === 'extend' ? toExtend : toEdit, max: model.includes('2-5') ? 30 : 15 }
}

/** To two decimals, halves up. */
export function normalizeVideoOperationDuration(seconds: number): number {
  return Math.round((seconds + Number.EPSILON) * 100) / 100
}

/** An edit is priced and requested for this many seconds. */
export function videoOperationQuoteSeconds(sourceSeconds: number): number {
  return Math.ceil(normalizeVideoOperationDuration(sourceSeconds))
}

/** The line that names the source among the distinct reference videos, counted from 0. The models know it only in Chinese. */
export function videoOperationInstruction({ mode, direction, preserveOtherContent }: VideoOperation, sourceIndex: number): string {
  const mention = `@视频${sourceIndex + 1}`
  const instructions = {
    extend: `${direction === 'forward' ? '向前' : '向后'}延长${mention}，按用户要求续写。`,
    local_edit: `编辑视频${mention}，仅局部修改用户提示词中指定的对象或区域。`,
    edit: `编辑视频${mention}，按用户要求修改原视频。`,
  }
  return instructions[mode] + (preserveOtherContent ? PRESERVATION : '')
}

/** The reference videos in the order in which a prompt counts them: of several with one blob hash, the first. */
export function distinctVideoReferences<Reference extends { mediaKind?: string; blobHash?: string }>(
  references: readonly Reference[] = [],
): Reference[] {
  const videos = references.filter(({ mediaKind }) => mediaKind === 'video')
  return videos.filter(({ blobHash }, index) => !blobHash || videos.findIndex((other) => other.blobHash === blobHash) === index)
}
