import { toText, toTexts } from '../../record-reading'
import type { CanvasDocument } from '../canvas-document'
import { indexInputs, indexWindows } from '../canvas-index'
import type { CompositionData } from './composition-record'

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
