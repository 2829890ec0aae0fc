import type { CanvasDocument, CanvasWindow } from '#schema/canvas/canvas-document'
import { mergeCanvasDocuments, omitUnchangedEntities } from '#schema/canvas/merge-canvas-documents'
import { followStoryboardEdits } from '#schema/canvas/removed-shots'
import type { LocalStore } from '../../store'
import { holdsWork, settleAgentEdit } from './episode-canvas'
import { followChange } from './follow-change'
import { findCanvas, requireCanvas, saveCanvas } from './project-canvas'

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
export function returnToCanvas(store: LocalStore, projectId: string, { before, after }: CanvasChange): void {
  const canvas = requireCanvas(store, projectId)
  const { document } = canvas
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
