import { isGeneratedScript } from '../../production/generated-script'
import { setFields } from '../../production/set-fields'
import { finiteOrNothing, toRecord, toText } from '../../record-reading'
import type { CanvasDocument, CanvasWindow } from '../canvas-document'
import { indexInputs, indexWindows, once } from '../canvas-index'
import { findPlaceInShot, findScriptShot, findShotOfRow, readVideoShotId } from '../script-shots'
import { finitePositive } from './clip-ranges'
import { type CompositionClip, MIN_CLIP_DURATION_SECONDS } from './composition-clip'
import { reorderSlots } from './main-track'

/** A video node that is connected to a composition. */
export interface ConnectedVideoSource {
  sourceWindowId: string
  shotId: string
  /** Empty until its video has been generated. */
  blobHash: string
  label: string
  durationSeconds: number | undefined
  /** How long its shot is planned to be. */
  editorialDurationSeconds: number | undefined
  sourceAspectRatioId: string | undefined
  sourceScriptWindowId: string
  sourceScriptShotIndex: number | undefined
  /** Of clips whose shots were merged into one, each plays where its storyboard row is. */
  placeInShot: number
  /** The storyboard has no such shot any more. */
  hasLostShot: boolean
  status: unknown
}

export const isGeneratedConnectedVideo = ({ blobHash }: ConnectedVideoSource): boolean => blobHash !== ''

/** In the order in which they feed it: that of the shots wins over that of a group, and that over the order of connecting. */
export function getConnectedVideoSources(compositionId: string, document: CanvasDocument): ConnectedVideoSource[] {
  const byId = indexWindows(document.windows)
  const inputs = document.connections ? indexInputs(document.connections).get(compositionId) : undefined
  const connected = (inputs ?? []).toSorted(
    (first, second) => Number(first.createdAt > second.createdAt) - Number(first.createdAt < second.createdAt),
  )
  const ids = new Set(connected.map(({ fromWindowId }) => fromWindowId))
  let sources = [...ids].flatMap((id) => {
    const window = byId.get(id)
    return window?.type === 'video-generation' ? readSource(window, byId) : []
  })
  for (const { windowIds } of document.groups ?? []) {
    if (!windowIds.some((id) => ids.has(id))) continue
    const places = new Map(windowIds.map((id, place) => [id, place]))
    sources = reorderSlots(sources, ({ sourceWindowId }) => places.get(sourceWindowId))
  }
  for (const scriptId of new Set(sources.flatMap(({ sourceScriptWindowId }) => sourceScriptWindowId || []))) {
    sources = reorderSlots(sources, ({ sourceScriptWindowId, sourceScriptShotIndex: index, placeInShot }) =>
      sourceScriptWindowId === scriptId && index !== undefined ? index + placeInShot : undefined,
    )
  }
  return sources
}

/** The generated ones, also those that are excluded: they can be added again. */
export function getConnectedCompositionMaterials(compositionId: string, document: CanvasDocument): CompositionClip[] {
  return getConnectedVideoSources(compositionId, document)
    .filter(isGeneratedConnectedVideo)
    .map((source) => ({ ...createClipOfSource(`material-${source.sourceWindowId}`, source), startOffset: 0 }))
}

export function createClipOfSource(id: string, source: ConnectedVideoSource): CompositionClip {
  const { blobHash, sourceWindowId, sourceAspectRatioId, label, durationSeconds, editorialDurationSeconds } = source
  return setFields<CompositionClip>({
    ...{ id, blobHash, sourceWindowId, sourceAspectRatioId, label, durationSeconds, track: 0, volume: 1, muted: false },
    mediaKind: 'video',
    sourceEditorialDurationSeconds: editorialDurationSeconds,
    trimStart: 0,
    trimEnd: resolveEditorialTrimEnd(durationSeconds, editorialDurationSeconds),
    trimSource: editorialDurationSeconds === undefined ? undefined : 'source_editorial',
  })
}

/** Models make clips of a few fixed lengths, which are often longer than the shot. */
export function resolveEditorialTrimEnd(sourceSeconds: number | undefined, plannedSeconds: number | undefined): number | undefined {
  if (sourceSeconds === undefined || plannedSeconds === undefined) return sourceSeconds ?? plannedSeconds
  return Math.min(sourceSeconds, Math.max(MIN_CLIP_DURATION_SECONDS, plannedSeconds))
}

export function readScriptOf(scriptWindowId: string, windows: ReadonlyMap<string, CanvasWindow>) {
  const script = toRecord(windows.get(scriptWindowId)?.data).script
  return isGeneratedScript(script) ? script : undefined
}

/** The shots of all films that have a node, by their ids. */
export const indexMadeShots = once((windows: readonly CanvasWindow[]) => {
  const byId = indexWindows(windows)
  const shotOfNode = new Map(
    windows.map((window) => {
      const data = toRecord(window.data)
      return [window.id, readVideoShotId(data, readScriptOf(toText(data.sourceScriptWindowId), byId))]
    }),
  )
  return { shotOfNode, present: new Set(shotOfNode.values()) }
})

function readSource({ id, title, data: stored }: CanvasWindow, windows: ReadonlyMap<string, CanvasWindow>): ConnectedVideoSource {
  const data = toRecord(stored)
  const sourceScriptWindowId = toText(data.sourceScriptWindowId)
  // The number that the node remembers is that of its last batch, and the storyboard may have been split or cut since.
  const script = readScriptOf(sourceScriptWindowId, windows)
  const shot = findScriptShot(script, data.sourceScriptShotId, undefined) ?? findShotOfRow(script, data.sourceScriptShotId)
  return {
    sourceWindowId: id,
    shotId: toText(data.shotId),
    blobHash: toText(data.videoBlobHash),
    label: title,
    durationSeconds: finitePositive(data.videoResultDurationSeconds) ?? finitePositive(data.videoDurationSeconds),
    editorialDurationSeconds: finiteOrNothing(data.editorialDurationSeconds),
    sourceAspectRatioId: toText(data.renderedAspectRatioId) || toText(data.aspectRatioId) || undefined,
    sourceScriptWindowId,
    sourceScriptShotIndex: finiteOrNothing(shot?.index) ?? finiteOrNothing(data.sourceScriptShotIndex),
    placeInShot: shot ? findPlaceInShot(shot, script, data.sourceScriptShotId) : 0,
    hasLostShot: data.sourceScriptShotMissing === true,
    status: data.status,
  }
}
