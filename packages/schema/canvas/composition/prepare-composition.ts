import type { CanvasWindow } from '../canvas-document'
import { createCompositionClipEditPatch } from './clip-edit-patch'
import { type CompositionClip, getCompositionDuration, readCompositionClips } from './composition-clip'
import {
  type ComposeVideoRequest,
  type CompositionExportBlocker,
  createComposeVideoRequest,
  getCompositionExportBlocker,
} from './composition-export'
import type { CompositionData } from './composition-record'
import { compactMainTrackClips } from './main-track'

export interface PreparedComposition {
  data: CompositionData
  blocker: CompositionExportBlocker | null
  durationSeconds: number
  input: Omit<ComposeVideoRequest, 'fileName'>
}

/** A composition as an agent edits or exports it: with its new clips, if any, and what the composer would be given. */
export function prepareComposition(
  stored: CompositionData,
  edited: readonly CompositionClip[] | undefined,
  windows: readonly CanvasWindow[],
): PreparedComposition {
  const data = edited ? { ...stored, ...createCompositionClipEditPatch(stored, edited.map(withTrims), windows) } : stored
  const clips = compactMainTrackClips(readCompositionClips(data.clips).map(withTrims))
  const { fileName: _fileName, ...input } = createComposeVideoRequest(data, clips, '')
  return { data, blocker: getCompositionExportBlocker(data, clips) ?? null, durationSeconds: getCompositionDuration(clips), input }
}

/** Agents leave out the trims of a clip that plays whole, and a clip without them can't be exported. */
function withTrims(clip: CompositionClip): CompositionClip {
  const trimEnd = clip.trimEnd ?? clip.durationSeconds
  return { ...clip, trimStart: clip.trimStart ?? 0, ...(trimEnd !== undefined && { trimEnd }) }
}
