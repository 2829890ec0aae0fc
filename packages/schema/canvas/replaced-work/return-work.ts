import { type GeneratedScript, isGeneratedScript } from '../../production/generated-script'
import { type JsonRecord, toRecord, toText } from '../../record-reading'
import type { CanvasDocument, CanvasWindow } from '../canvas-document'
import { indexWindows } from '../canvas-index'
import { createId } from '../create-id'
import { isAutomaticScriptAssetConnection } from '../generation-inputs/index'
import { isGenerationRunning } from '../generation-state/run-ownership'
import { followStoryboardEdits } from '../removed-shots'
import { mapGeneratedScripts, unlessScriptIsDamaged } from '../script-shots'
import { withoutNodes } from '../without-nodes'

export interface ReturningWork extends Pick<CanvasWindow, 'data'> {
  /** What its node was called. */
  title?: string
}

/**
 * The canvas with work that comes back, by the ids of its nodes. What belongs to the work in its place leaves with that. What is bound to the
 * shots of a storyboard follows, as when its user edits it.
 */
export function returnWork(document: CanvasDocument, works: ReadonlyMap<string, ReturningWork>): CanvasDocument {
  const windows = document.windows.map((node) => {
    const work = works.get(node.id)
    return work ? { ...node, title: nameNode(node, work), data: work.data } : node
  })
  const returned = { ...document, windows }
  return followStoryboardEdits(
    document.windows,
    unlessScriptIsDamaged(returned, () => exchangeAssets(returned, document.windows)),
  )
}

/** A node is called after its work until the user names it. */
function nameNode({ title, data }: CanvasWindow, work: ReturningWork): string {
  return title === readName(data) ? (work.title ?? readName(work.data)) || title : title
}

/** A storyboard is called after its story, and an imported text after its file. */
const readName = ({ script, sourceDocument }: JsonRecord) =>
  isGeneratedScript(script) ? toText(script.title).trim() : toText(toRecord(sourceDocument).fileName)

/**
 * The characters, scenes and props of a storyboard lead into its node, where the next one would be written about them. They leave with it, and
 * so do the nodes that it had made of them, unless these are connected elsewhere.
 */
function exchangeAssets(document: CanvasDocument, before: readonly CanvasWindow[]): CanvasDocument {
  const [leaving, nodes] = [mapGeneratedScripts(before), indexWindows(document.windows)]
  const needless = new Set<string>()
  let { connections } = document
  for (const [toWindowId, script] of mapGeneratedScripts(document.windows)) {
    const replaced = leaving.get(toWindowId)
    if (replaced === script) continue
    const isOf = (story: GeneratedScript | undefined, fromWindowId: string) =>
      isAutomaticScriptAssetConnection({ fromWindowId, toWindowId }, toWindowId, story)
    const isLeft = (id: string) => isOf(replaced, id) && !isOf(script, id)
    connections = connections.filter((line) => line.toWindowId !== toWindowId || !isLeft(line.fromWindowId))
    for (const { worldAssetWindowId, imageWindowId } of [...script.characters, ...script.scenes, ...script.props]) {
      const fromWindowId = worldAssetWindowId ?? imageWindowId ?? ''
      const isThere = connections.some((line) => line.fromWindowId === fromWindowId && line.toWindowId === toWindowId)
      if (isThere || isOf(replaced, fromWindowId) || !nodes.has(fromWindowId)) continue
      connections = [...connections, { id: createId('connection'), fromWindowId, toWindowId, createdAt: new Date().toISOString() }]
    }
    for (const { id, data } of document.windows) {
      const isOwn = data.autoCreatedByScriptWindowId === toWindowId && isLeft(id) && !isGenerationRunning(toRecord(data.imageGeneration))
      if (isOwn && !connections.some((line) => line.fromWindowId === id || line.toWindowId === id)) needless.add(id)
    }
  }
  return connections === document.connections ? document : withoutNodes({ ...document, connections }, needless)
}
