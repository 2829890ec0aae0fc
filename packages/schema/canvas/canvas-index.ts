import type { CanvasConnection, CanvasWindow } from './canvas-document'

// A document is never changed in place: whoever changes it makes new lists, and a list's index holds as long as the list.

/** The nodes of a document by their ids. */
export const indexWindows = once((windows: readonly CanvasWindow[]) => new Map(windows.map((window) => [window.id, window])))

/** For every node with outgoing connections the nodes that they lead to. */
export const indexTargets = once((connections: readonly CanvasConnection[]) => {
  const targets = new Map<string, string[]>()
  for (const { fromWindowId, toWindowId } of connections) {
    const known = targets.get(fromWindowId)
    if (known) known.push(toWindowId)
    else targets.set(fromWindowId, [toWindowId])
  }
  return targets
})

/** For every node with inputs the connections that bring them, in the document's order. */
export const indexInputs = once((connections: readonly CanvasConnection[]) => {
  const inputs = new Map<string, CanvasConnection[]>()
  for (const connection of connections) {
    const known = inputs.get(connection.toWindowId)
    if (known) known.push(connection)
    else inputs.set(connection.toWindowId, [connection])
  }
  return inputs
})

export function once<List extends object, Index>(create: (list: List) => Index): (list: List) => Index {
  const indexes = new WeakMap<List, Index>()
  return (list) => {
    const index = indexes.get(list) ?? create(list)
    indexes.set(list, index)
    return index
  }
}
