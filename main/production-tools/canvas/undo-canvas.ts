import type { CanvasDocument, CanvasWindow } from '#schema/canvas/canvas-document'
import { isMainTrackClip, readCompositionClips } from '#schema/canvas/composition/composition-clip'
import { mergeCanvasDocuments, omitUnchangedEntities } from '#schema/canvas/merge-canvas-documents'
import { asNode } from '#schema/canvas/node-data'
import { followStoryboardEdits } from '#schema/canvas/removed-shots'
import { setFields } from '#schema/production/set-fields'
import type { LocalStore } from '../../store'
import { holdsWork, settleAgentEdit } from './episode-canvas'
import { followChange } from './follow-change'
import { findCanvas, patchWindow, requireCanvas, saveCanvas } from './project-canvas'

/** What is different on a canvas before and after a change. */
export type CanvasChange = Record<'before' | 'after', CanvasDocument>

/** Answers what the change has done to those projects' canvases, but for one that can't be read. */
export function changeCanvases<Result>(
  store: LocalStore,
  projectIds: readonly string[],
  change: () => Result,
): { result: Result; canvases: Map<string, CanvasChange> } {
  const readDocument = (projectId: string) => followChange(() => findCanvas(store, projectId)?.document)
  const earlier = projectIds.map(readDocument)
  const result = change()
  const canvases = projectIds.flatMap((projectId, index): [string, CanvasChange][] => {
    const [before, after] = [earlier[index], readDocument(projectId)]
    return before && after && before !== after ? [[projectId, keepDifference(before, after)]] : []
  })
  return { result, canvases: new Map(canvases) }
}

function keepDifference(before: CanvasDocument, after: CanvasDocument): CanvasChange {
  const [changedFrom, changedTo] = omitUnchangedEntities(before, after)
  return { before: changedFrom, after: changedTo }
}

/** What users and others have done there since then stays. */
export function returnToCanvas(store: LocalStore, projectId: string, change: CanvasChange): void {
  const canvas = requireCanvas(store, projectId)
  const { document } = canvas
  const { before, after } = leaveToFilms(change, document)
  const isKnown = ({ id }: CanvasWindow) => before.windows.some((window) => window.id === id)
  const added = new Set(after.windows.flatMap((window) => (isKnown(window) ? [] : window.id)))
  const kept = document.windows.filter((window) => added.has(window.id) && holdsWork(window))
  const keptIds = new Set(kept.map(({ id }) => id))
  const earlier = { ...after, windows: after.windows.filter(({ id }) => !keptIds.has(id)) }
  const united = mergeCanvasDocuments(earlier, before, document)
  const present = new Set(united.windows.map(({ id }) => id))
  const connections = united.connections.filter(({ fromWindowId, toWindowId }) => present.has(fromWindowId) && present.has(toWindowId))
  const returned = followStoryboardEdits(document.windows, { ...united, connections })
  saveCanvas(store, canvas, settleAgentEdit(document, returned))
}

/** A film knows itself where the clips were that have left it with their shots, also when others have left or come back since. */
function leaveToFilms({ before, after }: CanvasChange, { windows }: CanvasDocument): CanvasChange {
  const films = new Map(windows.flatMap((node) => (node.type === 'composition' ? [[node.id, asNode(node, 'composition')!.data]] : [])))
  const leave = (node: CanvasWindow) => {
    const { absentClips, clips: present } = films.get(node.id) ?? {}
    if (!absentClips) return node
    const starts = new Map(readCompositionClips(present).map(({ id, startOffset }) => [id, startOffset]))
    const clips = readCompositionClips(node.data.clips).flatMap((clip) => {
      if (absentClips.some(({ id }) => id === clip.id)) return []
      return isMainTrackClip(clip) && starts.has(clip.id) ? setFields({ ...clip, startOffset: starts.get(clip.id) }) : clip
    })
    return patchWindow(node, { absentClips, clips })
  }
  return { before: { ...before, windows: before.windows.map(leave) }, after: { ...after, windows: after.windows.map(leave) } }
}
