import { type JsonRecord, toText, toTexts } from '../../record-reading'
import type { CanvasDocument, CanvasWindow } from '../canvas-document'
import { followStoryboardEdits } from '../removed-shots'
import { mapGeneratedScripts } from '../script-shots'

/** The canvas with work that comes back. What is bound to the shots of a storyboard follows, as when its user edits it. */
export function returnWork(document: CanvasDocument, works: ReadonlyMap<string, JsonRecord>): CanvasDocument {
  const windows = document.windows.map((node) => (works.has(node.id) ? { ...node, data: works.get(node.id)! } : node))
  const [replaced, returned] = [document.windows, windows].map(mapGeneratedScripts)
  const isBack = ({ type, data }: CanvasWindow) => {
    if (type !== 'video-generation' || !data.sourceScriptShotMissing) return false
    const [theirs, own] = [replaced, returned].map((scripts) => scripts?.get(toText(data.sourceScriptWindowId))?.shots ?? [])
    const isShot = ({ id }: { id: string }) => id === data.sourceScriptShotId
    return own !== theirs && own!.some(isShot) && !theirs!.some(isShot)
  }
  const clipIds = new Set<string>(windows.filter(isBack).map(({ id }) => id))
  const followed = windows.map((node) => {
    if (clipIds.has(node.id)) return { ...node, data: { ...node.data, sourceScriptShotMissing: undefined } }
    if (clipIds.size === 0 || node.type !== 'composition' || works.has(node.id)) return node
    const excluded = toTexts(node.data.excludedSourceWindowIds).filter((id) => !clipIds.has(id))
    return { ...node, data: { ...node.data, excludedSourceWindowIds: excluded } }
  })
  return followStoryboardEdits(document.windows, { ...document, windows: followed })
}
