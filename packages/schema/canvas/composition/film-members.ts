import { toText, toTexts } from '../../record-reading'
import type { CanvasDocument, CanvasWindow } from '../canvas-document'
import { indexInputs, indexWindows } from '../canvas-index'
import { type CompositionClip, getCompositionClipMediaKind, readCompositionClips, sameClips } from './composition-clip'
import type { CompositionData } from './composition-record'
import { type ConnectedVideoSource, getConnectedVideoSources } from './connected-videos'

/** Whether the user has taken a node, or its shot, out of the film. */
export function createExclusionTest({ excludedSourceWindowIds, excludedShotIds }: CompositionData) {
  const [windowIds, shotIds] = [new Set(toTexts(excludedSourceWindowIds)), new Set(toTexts(excludedShotIds))]
  return ({ sourceWindowId, shotId }: Pick<ConnectedVideoSource, 'sourceWindowId' | 'shotId'>) =>
    windowIds.has(sourceWindowId) || shotIds.has(shotId)
}

/** As when the user takes the clips out of each film: connecting or adding them there brings them back. */
export function leaveFilms(
  document: CanvasDocument,
  clipIds: ReadonlySet<string>,
  isNeeded: (film: CompositionData, clipId: string) => boolean = () => false,
): CanvasDocument {
  if (clipIds.size === 0) return document
  const inputs = indexInputs(document.connections)
  const windows = document.windows.map((window) => {
    if (window.type !== 'composition') return window
    const excluded = toTexts(window.data.excludedSourceWindowIds)
    const isLeaving = (id: string) => clipIds.has(id) && !excluded.includes(id) && !isNeeded(window.data, id)
    const leaving = (inputs.get(window.id) ?? []).flatMap(({ fromWindowId: id }) => (isLeaving(id) ? id : []))
    if (leaving.length === 0) return window
    return { ...window, data: { ...window.data, excludedSourceWindowIds: [...excluded, ...leaving] } }
  })
  return { ...document, windows }
}

/** The clips are played again where they had left, unless the user has taken out their shots there. */
export function joinFilms(document: CanvasDocument, clipIds: ReadonlySet<string>): CanvasDocument {
  if (clipIds.size === 0) return document
  const nodes = indexWindows(document.windows)
  const windows = document.windows.map((window) => {
    if (window.type !== 'composition') return window
    const [excluded, excludedShotIds] = [toTexts(window.data.excludedSourceWindowIds), toTexts(window.data.excludedShotIds)]
    const staying = excluded.filter((id) => !clipIds.has(id) || excludedShotIds.includes(toText(nodes.get(id)?.data.shotId)))
    return staying.length === excluded.length ? window : { ...window, data: { ...window.data, excludedSourceWindowIds: staying } }
  })
  return { ...document, windows }
}

/**
 * Where the user has taken a node's clip out, the film may still play the same video as a copy that belongs to no node. Once the film is edited,
 * or the node gets another take, that copy is the node's clip again. A film that is only opened stays as it is.
 */
export function adoptClips(film: CanvasWindow, document: CanvasDocument, before: CanvasDocument | undefined): CanvasWindow {
  const data: CompositionData = film.data
  const clips = readCompositionClips(data.clips)
  const isCopy = (clip: CompositionClip) => !clip.sourceWindowId && getCompositionClipMediaKind(clip) === 'video'
  const former = before && clips.some(isCopy) ? indexWindows(before.windows) : undefined
  const earlier: CompositionData | undefined = former?.get(film.id)?.data
  if (!former || !earlier) return film

  const isEdited =
    data.clipOrderMode !== earlier.clipOrderMode || (data.clips !== earlier.clips && !sameClips(clips, readCompositionClips(earlier.clips)))
  const [isExcluded, played] = [createExclusionTest(data), new Set(clips.map(({ sourceWindowId }) => sourceWindowId))]
  const adopting = getConnectedVideoSources(film.id, document).flatMap((source) => {
    const blobHash = toText(former.get(source.sourceWindowId)?.data.videoBlobHash)
    const isDue = isExcluded(source) && !played.has(source.sourceWindowId) && (isEdited || blobHash !== source.blobHash)
    return isDue && clips.some((clip) => isCopy(clip) && clip.blobHash === blobHash) ? { ...source, blobHash } : []
  })
  if (adopting.length === 0) return film
  const [nodeIds, shotIds] = [adopting.map(({ sourceWindowId }) => sourceWindowId), adopting.map(({ shotId }) => shotId)]
  const next: CompositionData = {
    ...data,
    clips: clips.map((clip) => {
      const owner = isCopy(clip) && adopting.find(({ blobHash }) => blobHash === clip.blobHash)
      return owner ? { ...clip, sourceWindowId: owner.sourceWindowId } : clip
    }),
    excludedSourceWindowIds: toTexts(data.excludedSourceWindowIds).filter((id) => !nodeIds.includes(id)),
    excludedShotIds: toTexts(data.excludedShotIds).filter((id) => !shotIds.includes(id)),
  }
  return { ...film, data: next }
}
