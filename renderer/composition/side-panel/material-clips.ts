import { getSourceDuration } from '#schema/canvas/composition/clip-ranges'
import {
  COMPOSITION_AUDIO_TRACKS,
  type CompositionClip,
  type CompositionMediaKind,
  getCompositionClipMediaKind,
  getTrackTail,
  roundSeconds,
} from '#schema/canvas/composition/composition-clip'
import { createId } from '#schema/canvas/create-id'
import { getClosestImportedMediaAspectRatioId } from '#schema/generation/media-aspect-ratios'
import { releaseMediaElement, waitForEvent } from '#timeline/capture-clip-media'
import { importStoredAssetFile } from '../../library/asset-files/stored-asset-files'
import { clipUrl } from '../clip-url'

const EXTENSIONS = { video: ['mp4', 'mov', 'm4v', 'webm'], audio: ['mp3', 'wav', 'm4a', 'aac', 'flac', 'ogg'] }

/** The connected videos, then what the clips use besides; each file once. */
export function listMaterials(connected: readonly CompositionClip[], clips: readonly CompositionClip[]): CompositionClip[] {
  const byBlob = new Map<string, CompositionClip>()
  for (const material of [...connected, ...clips]) if (!byBlob.has(material.blobHash)) byBlob.set(material.blobHash, material)
  return [...byBlob.values()]
}

/** All of a material, at the end of its track. It is tied to no node, so that the clip sync leaves it alone. */
export function createClipOfMaterial(
  { sourceWindowId: _sourceWindowId, ...material }: CompositionClip,
  clips: readonly CompositionClip[],
): CompositionClip {
  const mediaKind = getCompositionClipMediaKind(material)
  const durationSeconds = getSourceDuration(material) ?? 1
  const track = mediaKind === 'audio' ? COMPOSITION_AUDIO_TRACKS[material.audioRole ?? 'voice'] : 0
  return {
    ...material,
    ...{ id: createId('clip'), mediaKind, durationSeconds, trimStart: 0, trimEnd: durationSeconds, trimSource: 'manual' },
    ...{ track, startOffset: getTrackTail(clips, track), volume: material.volume ?? 1, muted: false },
  }
}

/** Lets the user choose a file, and stores it. Nothing when the user cancels. */
export async function uploadMaterial(kind: CompositionMediaKind): Promise<CompositionClip | undefined> {
  const asset = await importStoredAssetFile({ kind, extensions: EXTENSIONS[kind] })
  if (!asset) return undefined
  const { blobHash, fileName: label } = asset
  // The export takes recordings without a length, and formats, that the browser can't measure.
  const { durationSeconds, width, height } = await measureMedia(kind, blobHash).catch((error: unknown) => {
    if (!asset.durationSeconds) throw error
    return asset
  })
  const material = { id: blobHash, blobHash, label, mediaKind: kind, durationSeconds }
  if (kind === 'audio') return { ...material, audioRole: 'voice' }
  return { ...material, sourceAspectRatioId: getClosestImportedMediaAspectRatioId(width || 16, height || 9, 'image') }
}

async function measureMedia(kind: CompositionMediaKind, blobHash: string) {
  const media = Object.assign(document.createElement(kind), { preload: 'metadata', src: clipUrl(blobHash) })
  try {
    await waitForEvent(media, 'loadedmetadata')
    if (!Number.isFinite(media.duration) || media.duration <= 0) throw new Error(`Invalid ${kind} duration.`)
    const { videoWidth: width = 0, videoHeight: height = 0 } = media instanceof HTMLVideoElement ? media : {}
    return { durationSeconds: roundSeconds(media.duration), width, height }
  } finally {
    releaseMediaElement(media)
  }
}
