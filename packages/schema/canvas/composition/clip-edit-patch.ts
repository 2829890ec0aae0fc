import { toText, toTexts } from '../../record-reading'
import type { CanvasWindow } from '../canvas-document'
import { indexWindows } from '../canvas-index'
import { type CompositionClip, readCompositionClips } from './composition-clip'
import { type CompositionData, EDITED_COMPOSITION } from './composition-record'
import { compactMainTrackClips, hasMainTrackClipSequenceChanged } from './main-track'

/** What an edit of the clip list writes. A source whose last clip was removed is excluded, or the next sync would bring it back. */
export function createCompositionClipEditPatch(
  current: CompositionData | undefined,
  edited: readonly CompositionClip[],
  windows: readonly CanvasWindow[],
): CompositionData {
  const before = readCompositionClips(current?.clips)
  const clips = compactMainTrackClips(edited)
  const clipOrderMode = hasMainTrackClipSequenceChanged(before, clips) ? 'manual' : current?.clipOrderMode
  const remaining = sourcesOf(clips)
  const removed = sourcesOf(before).filter((id) => !remaining.includes(id))
  const byId = indexWindows(windows)
  const shotsOf = (ids: readonly string[]) =>
    ids.flatMap((id) => (byId.get(id)?.type === 'video-generation' && toText(byId.get(id)?.data.shotId)) || [])
  return {
    clips,
    ...(clipOrderMode && { clipOrderMode }),
    excludedSourceWindowIds: updateExclusions(current?.excludedSourceWindowIds, remaining, removed),
    excludedShotIds: updateExclusions(current?.excludedShotIds, shotsOf(remaining), shotsOf(removed)),
    ...EDITED_COMPOSITION,
  }
}

const sourcesOf = (clips: readonly CompositionClip[]) => clips.flatMap(({ sourceWindowId }) => sourceWindowId || [])

/** Of two takes of one shot, the one that stays must not be excluded with the other. */
function updateExclusions(stored: unknown, remaining: readonly string[], removed: readonly string[]): string[] {
  return [...new Set([...toTexts(stored), ...removed])].filter((id) => !remaining.includes(id))
}
