import { ALL_FORMATS, Input, UrlSource } from 'mediabunny'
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
import type { StoredAsset } from '#schema/records/stored-asset'
import { releaseMediaElement, waitForEvent } from '#timeline/capture-clip-media'
import { importStoredAssetFile, storeAssetFiles } from '../../library/asset-files/stored-asset-files'
import { clipUrl } from '../clip-url'

const EXTENSIONS = { video: ['mp4', 'mov', 'm4v', 'webm'], audio: ['mp3', 'wav', 'm4a', 'aac', 'flac', 'ogg'] }

/** The connected videos, then what the clips use besides; each file once. */
export function listMaterials(connected: readonly CompositionClip[], clips: readonly CompositionClip[]): CompositionClip[] {
  const byBlob = new Map<string, CompositionClip>()
  for (const material of [...connected, ...clips]) if (!byBlob.has(material.blobHash)) byBlob.set(material.blobHash, material)
  return [...byBlob.values()]
}

/**
 * All of a material, at the end of its track. It is tied to no node, so that the clip sync leaves it alone. But the video of a node that has no
 * clip in the film is put back as that node's: planned as its shot is, and renewed with it.
 */
export function createClipOfMaterial({ sourceWindowId, ...material }: CompositionClip, clips: readonly CompositionClip[]): CompositionClip {
  const mediaKind = getCompositionClipMediaKind(material)
  const durationSeconds = getSourceDuration(material) ?? 1
  const track = mediaKind === 'audio' ? COMPOSITION_AUDIO_TRACKS[material.audioRole ?? 'voice'] : 0
  const place = { id: createId('clip'), track, startOffset: getTrackTail(clips, track) }
  if (sourceWindowId && !clips.some((clip) => clip.sourceWindowId === sourceWindowId)) return { ...material, sourceWindowId, ...place }
  return {
    ...{ ...material, ...place, mediaKind, durationSeconds, trimStart: 0, trimEnd: durationSeconds, trimSource: 'manual' },
    ...{ volume: material.volume ?? 1, muted: false },
  }
}

/** Lets the user choose a file, and stores it. Nothing when the user cancels. */
export async function uploadMaterial(kind: CompositionMediaKind): Promise<CompositionClip | undefined> {
  const asset = await importStoredAssetFile({ kind, extensions: EXTENSIONS[kind] })
  return asset ? describeMaterial(kind, asset) : undefined
}

/** By its name, as in the dialog in which files are chosen. */
export function readMaterialKind({ name }: File): CompositionMediaKind | undefined {
  const extension = name.slice(name.lastIndexOf('.') + 1).toLowerCase()
  return (['video', 'audio'] as const).find((kind) => EXTENSIONS[kind].includes(extension))
}

/** Stores a file that the user has dropped. */
export async function importMaterial(kind: CompositionMediaKind, file: File): Promise<CompositionClip> {
  const { assets, failed } = await storeAssetFiles([file], { kind, extensions: EXTENSIONS[kind] })
  if (!assets[0]) throw new Error(failed[0]?.message)
  return describeMaterial(kind, assets[0])
}

async function describeMaterial(kind: CompositionMediaKind, asset: StoredAsset): Promise<CompositionClip> {
  const { blobHash, fileName: label } = asset
  // The export takes recordings without a length, and formats, that the browser can't measure.
  const { durationSeconds, width, height }: Measures = await measureMedia(kind, blobHash).catch((error: unknown) => {
    if (!asset.durationSeconds) throw error
    return asset
  })
  const material = { id: blobHash, blobHash, label, mediaKind: kind, durationSeconds }
  if (kind === 'audio') return { ...material, audioRole: 'voice' }
  // Of a format that it can't show, the browser plays the sound and tells no size.
  const size = width && height ? { width, height } : asset
  return { ...material, sourceAspectRatioId: getClosestImportedMediaAspectRatioId(size.width || 16, size.height || 9, 'image') }
}

type Measures = Pick<StoredAsset, 'durationSeconds' | 'width' | 'height'>

async function measureMedia(kind: CompositionMediaKind, blobHash: string): Promise<Measures> {
  const media = Object.assign(document.createElement(kind), { preload: 'metadata', src: clipUrl(blobHash) })
  try {
    await waitForEvent(media, 'loadedmetadata')
    if (!Number.isFinite(media.duration) || media.duration <= 0) throw new Error(`Invalid ${kind} duration.`)
    if (media instanceof HTMLVideoElement)
      return { durationSeconds: roundSeconds(media.duration), width: media.videoWidth, height: media.videoHeight }
    return { durationSeconds: roundSeconds(await measureSound(blobHash).catch(() => media.duration)) }
  } finally {
    releaseMediaElement(media)
  }
}

/** To its last packet: the browser guesses from the first ones, and takes a sound that begins with a pause for many times longer. */
async function measureSound(blobHash: string): Promise<number> {
  const input = new Input({ source: new UrlSource(clipUrl(blobHash)), formats: ALL_FORMATS })
  return input.computeDuration().finally(() => input.dispose())
}
