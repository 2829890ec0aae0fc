import { z } from 'zod'
import type { CanvasDocument } from '#schema/canvas/canvas-document'
import { normalizeTransition } from '#schema/canvas/composition/clip-ranges'
import {
  COMPOSITION_AUDIO_ROLES,
  COMPOSITION_AUDIO_TRACKS,
  type CompositionClip,
  getClipDuration,
  getCompositionClipMediaKind,
  isMainTrackClip,
  MAX_TRANSITION_DURATION_SECONDS,
  MIN_CLIP_DURATION_SECONDS,
} from '#schema/canvas/composition/composition-clip'
import { resolveEditorialTrimEnd } from '#schema/canvas/composition/connected-videos'
import { asNode } from '#schema/canvas/node-data'
import { setFields } from '#schema/production/set-fields'
import { findWindow } from '../canvas/project-canvas'
import type { ExportServices } from '../export-destination'
import { blobHash, id } from '../input-fragments'

export const PROBE_TIMEOUT_MS = 15_000

const seconds = z.number().min(0).optional()

export const composeClip = z.object({
  blobHash,
  mediaKind: z.enum(['video', 'audio']).optional(),
  audioRole: z.enum(COMPOSITION_AUDIO_ROLES).optional(),
  track: z
    .int()
    .min(0)
    .optional()
    .describe('0 is the main track, which has no gaps; 1 to 99 are overlays; 100 voice, 101 music, 102 effects.'),
  startOffset: seconds.describe('Seconds into the film, for overlays and sound.'),
  trimStart: seconds,
  trimEnd: seconds.describe('Seconds into the source.'),
  x: z.number().optional().describe('x, y and scale of an overlay are fractions of the frame, not pixels.'),
  y: z.number().optional(),
  scale: z.number().positive().optional(),
  volume: z.number().min(0).max(2).optional(),
  muted: z.boolean().optional(),
  transitionIn: z
    .object({ type: z.enum(['cut', 'crossfade']), durationSeconds: z.number().min(0).max(MAX_TRANSITION_DURATION_SECONDS).optional() })
    .nullish(),
})

export const timelineClip = composeClip.extend({
  id,
  blobHash: blobHash.optional(),
  sourceWindowId: id.optional().describe('Keep it: by it the clip follows new takes of its node.'),
  label: z.string().optional(),
  durationSeconds: z.number().positive().optional().describe('Of the source.'),
})

type GivenClip = z.output<typeof timelineClip>
type WholeClip = GivenClip & { blobHash: string } & Pick<CompositionClip, 'trimSource'>
type AssetFile = NonNullable<ReturnType<ExportServices['localStore']['blobs']['getAssetFile']>>

const SOUND_TRACKS: readonly unknown[] = Object.values(COMPOSITION_AUDIO_TRACKS)

/** A clip as the film takes it, with all that its agent has left out. `film` is the film before, on its canvas. */
export async function completeClip(
  services: ExportServices,
  given: GivenClip,
  film: { clips: readonly CompositionClip[]; document: CanvasDocument },
): Promise<WholeClip> {
  const stored = film.clips.find(({ id }) => id === given.id)
  const blobHash = given.blobHash ?? stored?.blobHash
  if (!blobHash) throw new Error(`There is no clip ${given.id} yet. Give a new one its blobHash.`)
  const file = services.localStore.blobs.getAssetFile(blobHash)
  if (!file) throw new Error(`Clip asset ${blobHash} is not accessible.`)
  const comesFromSound = findWindow(film.document, given.sourceWindowId)?.type === 'audio'
  const isSound = comesFromSound || (await isHeardOnly(services, given, file, stored))
  if (!stored)
    return isSound ? completeSound(services, given, { ...given, blobHash }, file) : asPlanned({ ...given, blobHash }, film.document)
  const isOther = blobHash !== stored.blobHash
  const keepsPlace = isSound === (getCompositionClipMediaKind(stored) === 'audio')
  const clip = isOther ? { ...(keepsPlace && placeOf(stored, given, file)), ...given, blobHash } : withStored(given, stored)
  return isSound ? completeSound(services, given, clip, file) : asPlanned(clip, film.document)
}

/** One that plays what its shot is planned to goes on following that, also when it comes back from an answer, which no tool takes whole. */
function asPlanned(clip: WholeClip, document: CanvasDocument): WholeClip {
  const seconds = asNode(findWindow(document, clip.sourceWindowId), 'video-generation')?.data.editorialDurationSeconds
  const isUncut = !clip.trimStart && clip.trimEnd === resolveEditorialTrimEnd(clip.durationSeconds, seconds)
  return seconds !== undefined && isUncut ? { ...clip, trimSource: 'source_editorial' } : clip
}

/** By its file or by what the agent says of it. Else a clip stays what it was, and some files of videos have no picture. */
async function isHeardOnly({ media }: ExportServices, given: GivenClip, file: AssetFile, stored: CompositionClip | undefined) {
  if (file.mimeType?.startsWith('audio/')) return true
  if (given.mediaKind) return given.mediaKind === 'audio'
  if (given.audioRole || SOUND_TRACKS.includes(given.track)) return true
  if (stored?.mediaKind === 'audio') return true
  if (file.width || stored?.blobHash === file.blobHash) return false
  const find = (kind: 'video' | 'audio') => media.probeCanvasExternalMedia(file.filePath, kind, { timeoutMs: PROBE_TIMEOUT_MS })
  return !(await find('video')) && (await find('audio')) !== null
}

function withStored({ blobHash, ...changes }: GivenClip, { trimSource, ...kept }: CompositionClip): WholeClip {
  // A clip that a tool has answered tells its track. What such a one lacks was taken out of it.
  if (blobHash && changes.track !== undefined) return { ...changes, blobHash }
  const isCut = changes.trimStart !== undefined || changes.trimEnd !== undefined
  // The next take would otherwise be cut as the shot is planned.
  return { ...kept, ...(trimSource && !isCut && { trimSource }), ...changes }
}

/** What a clip keeps when it gets another file. Beside the main track, what was cut stays as long, as music that ends with the film. */
function placeOf(stored: CompositionClip, { track, trimStart = 0, trimEnd }: GivenClip, file: AssetFile): Partial<CompositionClip> {
  const { mediaKind, audioRole, startOffset, x, y, scale, volume, muted, transitionIn } = stored
  const place = { mediaKind, audioRole, track: stored.track, startOffset, x, y, scale, volume, muted }
  const fileSeconds = file.durationSeconds ?? Infinity
  if (isMainTrackClip(stored)) {
    const fades = transitionIn && !track
    return setFields({
      ...place,
      transitionIn: fades ? normalizeTransition(transitionIn, (trimEnd ?? fileSeconds) - trimStart) : undefined,
    })
  }
  const seconds = getClipDuration(stored)
  const wasCut = seconds < (stored.durationSeconds ?? 0) - MIN_CLIP_DURATION_SECONDS
  return setFields({ ...place, trimEnd: wasCut ? Math.min(trimStart + seconds, fileSeconds) : undefined })
}

/** It plays whole from the film's start, unless the agent says otherwise. No node feeds it: those of videos bring their picture along. */
async function completeSound({ media }: ExportServices, given: GivenClip, clip: WholeClip, file: AssetFile): Promise<WholeClip> {
  const { sourceWindowId: _node, ...sound } = clip
  const probe = await media.probeCanvasExternalMedia(file.filePath, 'audio', { timeoutMs: PROBE_TIMEOUT_MS })
  if (!probe && given.blobHash && !clip.muted) throw new Error(`The file of clip ${clip.id} has no sound.`)
  const durationSeconds = probe?.durationSeconds ?? clip.durationSeconds
  const trimEnd = durationSeconds === undefined ? clip.trimEnd : Math.min(clip.trimEnd ?? Infinity, durationSeconds)
  const track = given.track ?? (given.audioRole ? COMPOSITION_AUDIO_TRACKS[given.audioRole] : clip.track)
  const audioRole = COMPOSITION_AUDIO_ROLES.find((role) => COMPOSITION_AUDIO_TRACKS[role] === track) ?? clip.audioRole ?? 'voice'
  const place = { mediaKind: 'audio' as const, audioRole, track: COMPOSITION_AUDIO_TRACKS[audioRole] }
  return { startOffset: 0, trimStart: 0, ...sound, ...place, durationSeconds, trimEnd }
}
