import { type GeneratedScript, isGeneratedScript } from '../../production/generated-script'
import { type JsonRecord, toRecord, toText } from '../../record-reading'
import type { CanvasConnection, CanvasDocument, CanvasWindow } from '../canvas-document'
import { indexWindows } from '../canvas-index'
import { createId } from '../create-id'
import { isAutomaticScriptAssetConnection } from '../generation-inputs/index'
import { followStoryboardEdits } from '../removed-shots'
import { mapGeneratedScripts, unlessScriptIsDamaged } from '../script-shots'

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

/** The characters, scenes and props of a storyboard lead into its node, where the next one would be written about them. */
function exchangeAssets(document: CanvasDocument, before: readonly CanvasWindow[]): CanvasDocument {
  const [leaving, nodes] = [mapGeneratedScripts(before), indexWindows(document.windows)]
  let { connections } = document
  for (const [toWindowId, script] of mapGeneratedScripts(document.windows)) {
    const replaced = leaving.get(toWindowId)
    if (replaced === script) continue
    const isOf = (story: GeneratedScript | undefined, line: Line) => isAutomaticScriptAssetConnection(line, toWindowId, story)
    connections = connections.filter((line) => isOf(script, line) || !isOf(replaced, line))
    for (const { worldAssetWindowId, imageWindowId } of [...script.characters, ...script.scenes, ...script.props]) {
      const line = { fromWindowId: worldAssetWindowId ?? imageWindowId ?? '', toWindowId }
      const isThere = connections.some((known) => known.fromWindowId === line.fromWindowId && known.toWindowId === toWindowId)
      if (isThere || isOf(replaced, line) || !nodes.has(line.fromWindowId)) continue
      connections = [...connections, { ...line, id: createId('connection'), createdAt: new Date().toISOString() }]
    }
  }
  return connections === document.connections ? document : { ...document, connections }
}

type Line = Pick<CanvasConnection, 'fromWindowId' | 'toWindowId'>
