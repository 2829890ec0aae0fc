import type { MediaExport, MediaPackageExport, VideoTailFrameInput } from '#bridge/local-store/media'
import {
  optionalBoolean,
  optionalNumber,
  optionalPlainString,
  optionalString,
  requireNonEmptyArray,
  requireOneOf,
  requireRecord,
  requireString,
  requireWholeNumber,
} from './argument-readers'
import type { ComposeVideoClip } from '#schema/canvas/composition/composition-clip'
import type { ComposeVideoRequest } from '#schema/canvas/composition/composition-export'

export function extractVideoLastFrameInput(value: unknown): VideoTailFrameInput {
  const input = requireRecord(value, 'Extract video last frame input')
  return {
    videoBlobHash: requireString(input.videoBlobHash, 'Source video blob hash'),
    predecessorWindowId: requireString(input.predecessorWindowId, 'Predecessor window id'),
    predecessorShotId: optionalString(input.predecessorShotId, 'Predecessor shot id') ?? undefined,
  }
}

export function extractVideoPosterFrameInput(value: unknown): { videoBlobHash: string } {
  const { videoBlobHash } = requireRecord(value, 'Extract video poster frame input')
  return { videoBlobHash: requireString(videoBlobHash, 'Source video blob hash') }
}

export function extractVideoFrameInput(value: unknown): { videoBlobHash: string; frameIndex: number } {
  const input = requireRecord(value, 'Extract video frame input')
  const frameIndex = requireWholeNumber(input.frameIndex, 'Source video frame index must be a non-negative integer.')
  return { videoBlobHash: requireString(input.videoBlobHash, 'Source video blob hash'), frameIndex }
}

export function videoPreviewInput(value: unknown): { videoBlobHash: string; frame?: 'poster' | 'first' } {
  const { frame } = requireRecord(value, 'Video preview input')
  if (frame !== undefined && frame !== 'poster' && frame !== 'first') throw new Error('Video preview frame must be poster or first.')
  return { ...extractVideoPosterFrameInput(value), frame }
}

export function exportMediaFileInput(value: unknown): MediaExport {
  const input = requireRecord(value, 'Export media input')
  const kind = requireOneOf(['image', 'video', 'audio'], input.kind, 'Export media kind must be image, video, or audio.')
  return {
    kind,
    blobHash: requireString(input.blobHash, 'Export media blob hash'),
    originalBlobHash: optionalPlainString(input.originalBlobHash, 'Original blob hash'),
    fileName: optionalPlainString(input.fileName, 'Export media file name'),
  }
}

export function exportMediaPackageInput(value: unknown): MediaPackageExport {
  const input = requireRecord(value, 'Export media package input')
  const items = requireNonEmptyArray(input.items, 'Export media package requires at least one item.')
  return {
    fileName: optionalPlainString(input.fileName, 'Export media package file name'),
    items: items.map(exportMediaPackageItem),
  }
}

function exportMediaPackageItem(value: unknown): MediaPackageExport['items'][number] {
  const item = requireRecord(value, 'Export media package item')
  return {
    kind: requireOneOf(['image', 'video'], item.kind, 'Export media package item kind must be image or video.'),
    blobHash: requireString(item.blobHash, 'Export media blob hash'),
    originalBlobHash: optionalPlainString(item.originalBlobHash, 'Original blob hash'),
    fileName: optionalPlainString(item.fileName, 'Export media file name'),
  }
}

export function composeVideoInput(value: unknown): ComposeVideoRequest {
  const input = requireRecord(value, 'Compose video input')
  const clips = requireNonEmptyArray(input.clips, 'Compose video requires a non-empty clips array.')
  return {
    width: readNumber(input.width, 'Canvas width'),
    height: readNumber(input.height, 'Canvas height'),
    fps: readNumber(input.fps, 'Export fps'),
    videoBitrate: optionalPlainString(input.videoBitrate, 'Video bitrate'),
    audioBitrate: optionalPlainString(input.audioBitrate, 'Audio bitrate'),
    fileName: optionalPlainString(input.fileName, 'Export file name'),
    clips: clips.map(composeClip),
  }
}

function composeClip(value: unknown): ComposeVideoClip {
  const clip = requireRecord(value, 'Compose clip')
  const { audioRole } = clip
  return {
    blobHash: requireString(clip.blobHash, 'Clip blob hash'),
    mediaKind: clip.mediaKind === 'audio' ? 'audio' : 'video',
    audioRole: audioRole === 'music' || audioRole === 'sfx' ? audioRole : 'voice',
    trimStart: readNumber(clip.trimStart, 'Trim start'),
    trimEnd: readNumber(clip.trimEnd, 'Trim end'),
    track: readNumber(clip.track, 'Track'),
    startOffset: readNumber(clip.startOffset, 'Start offset'),
    x: readNumber(clip.x, 'Overlay x'),
    y: readNumber(clip.y, 'Overlay y'),
    scale: readNumber(clip.scale, 'Overlay scale'),
    volume: readNumber(clip.volume, 'Clip volume'),
    muted: optionalBoolean(clip.muted, 'Clip muted'),
    transitionIn: readCompositionTransition(clip.transitionIn),
  }
}

function readCompositionTransition(value: unknown): ComposeVideoClip['transitionIn'] {
  if (value === undefined || value === null) return undefined
  const { type, durationSeconds } = requireRecord(value, 'Clip transition')
  if (type !== 'crossfade') return { type: 'cut', durationSeconds: 0 }
  return { type, durationSeconds: readNumber(durationSeconds, 'Transition duration') ?? 0.5 }
}

function readNumber(value: unknown, label: string): number | undefined {
  return optionalNumber(value, label) ?? undefined
}
