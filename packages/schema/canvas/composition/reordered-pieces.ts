import { isEqual } from '../../is-equal'
import { isRecord } from '../../record-reading'
import type { CanvasDocument } from '../canvas-document'
import { type CompositionClip, getClipStart, readCompositionClips } from './composition-clip'

/** Storyboard rows as a take shows them, one after the other. */
export interface RowsOfTake {
  ids: readonly string[]
  lengths: readonly number[]
}

/** What a clip shows now, and what it showed before. */
export interface Retake {
  blobHash: unknown
  before: RowsOfTake
  after: RowsOfTake
}

/**
 * Whoever cuts a clip into pieces, puts them into another order and makes the clip anew with its rows in that order gets a take that has it by
 * itself. There each piece plays where its rows are by now, and would bring the old order back otherwise. Any other take is cut as the one before.
 */
export function followReorderedRows(document: CanvasDocument, retakes: ReadonlyMap<string, Retake>): CanvasDocument {
  if (retakes.size === 0) return document
  let isChanged = false
  const windows = document.windows.map((window) => {
    if (window.type !== 'composition' || !isRecord(window.data)) return window
    const clips = readCompositionClips(window.data.clips)
    const moved = new Map([...retakes].flatMap(([nodeId, retake]) => movePieces(clips, nodeId, retake)))
    if (moved.size === 0) return window
    isChanged = true
    return { ...window, data: { ...window.data, clips: clips.map((clip) => moved.get(clip) ?? clip) } }
  })
  return isChanged ? { ...document, windows } : document
}

function movePieces(clips: readonly CompositionClip[], nodeId: string, { blobHash, before, after }: Retake) {
  const pieces = clips
    .filter(({ sourceWindowId }) => sourceWindowId === nodeId)
    .toSorted((one, other) => getClipStart(one) - getClipStart(other))
  if (pieces.length < 2 || isEqual(before.ids, after.ids)) return []
  // Whoever goes back to the earlier take sees it as it was cut.
  const isBack = pieces.every(({ earlierCut }) => earlierCut?.blobHash === blobHash)
  const moved = pieces.map((piece): CompositionClip | undefined => {
    const { earlierCut, trimStart = 0, trimEnd = 0, durationSeconds, trimSource } = piece
    if (isBack) return { ...piece, trimStart: earlierCut?.trimStart, trimEnd: earlierCut?.trimEnd, earlierCut: undefined }
    const shift = findShift(trimStart, trimEnd, before, after)
    const cut = { blobHash: piece.blobHash, durationSeconds, trimStart, trimEnd, trimSource }
    return shift === undefined ? undefined : { ...piece, trimStart: trimStart + shift, trimEnd: trimEnd + shift, earlierCut: cut }
  })
  const isReordered = !playsForwards(pieces) && playsForwards(moved)
  return isBack || isReordered ? pieces.map((piece, index) => [piece, moved[index]!] as const) : []
}

const playsForwards = (pieces: readonly (CompositionClip | undefined)[]) =>
  pieces.every((piece, index) => piece && (index === 0 || (piece.trimStart ?? 0) > (pieces[index - 1]?.trimStart ?? 0)))

/** How much later the moment's rows are shown now. Nothing where they don't follow each other any more. */
function findShift(start: number, end: number, before: RowsOfTake, after: RowsOfTake): number | undefined {
  const shown = before.ids.filter((id, index) => {
    const [rowStart, length] = [findStart(before, id), before.lengths[index]!]
    return Math.min(end, rowStart + length) - Math.max(start, rowStart) > Math.min(length, end - start) / 2
  })
  const place = after.ids.indexOf(shown[0] ?? '')
  const isWhole = place >= 0 && shown.every((id, index) => after.ids[place + index] === id)
  return isWhole ? findStart(after, shown[0]!) - findStart(before, shown[0]!) : undefined
}

const findStart = ({ ids, lengths }: RowsOfTake, id: string) =>
  lengths.slice(0, ids.indexOf(id)).reduce((total, length) => total + length, 0)
