import type { CanvasWindow } from '#schema/canvas/canvas-document'
import { isOneOf } from '#schema/record-reading'
import { matchesSearch } from '../../foundation/matches-search'
import { getShownNodeType, WORKBENCH_NODE_TYPES } from '../../workbench/node-types/node-definitions'

export interface FolderGroup {
  /** The type under which users know the nodes. */
  type: string
  /** In the document's order. */
  nodes: CanvasWindow[]
}

/** The nodes whose titles contain the search, by type. Types that this version doesn't know come last. */
export function groupFolderNodes(windows: readonly CanvasWindow[], search: string): FolderGroup[] {
  const isFound = matchesSearch(search)
  const found = new Map<string, CanvasWindow[]>()
  for (const node of windows) {
    if (!isFound(node.title)) continue
    const type = getShownNodeType(node)
    const nodes = found.get(type)
    if (nodes) nodes.push(node)
    else found.set(type, [node])
  }
  const others = [...found.keys()].filter((type) => !isOneOf(WORKBENCH_NODE_TYPES, type))
  return [...WORKBENCH_NODE_TYPES, ...others].flatMap((type) => {
    const nodes = found.get(type)
    return nodes ? [{ type, nodes }] : []
  })
}
