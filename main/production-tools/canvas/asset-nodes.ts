import type { WorldAssetKind } from '#schema/records/world'
import type { LocalStore } from '../../store'
import { findCanvas, saveCanvas } from './project-canvas'

type Asset = { kind: WorldAssetKind; entityId: string }

/**
 * Answers a function that puts the assets' nodes back to where they stand now, with the lines that the user has drawn to them.
 * With a deleted asset the canvas loses both.
 */
export function keepAssetNodes(store: LocalStore, worldId: string, assets: readonly Asset[]): () => void {
  const isOfAsset = ({ data }: { data: { entityId?: unknown; worldId?: unknown } }) =>
    data.worldId === worldId && assets.some(({ entityId }) => entityId === data.entityId)
  const kept = store.projects.listProjects().flatMap(({ id: projectId }) => {
    const document = readCanvas(store, projectId)?.document
    const windows = document?.windows.filter((window) => window.type === 'world-asset' && isOfAsset(window)) ?? []
    if (!document || windows.length === 0) return []
    const ids = new Set(windows.map(({ id }) => id))
    return {
      projectId,
      windows,
      connections: document.connections.filter((line) => ids.has(line.fromWindowId) || ids.has(line.toWindowId)),
    }
  })
  return () => {
    for (const { projectId, windows, connections } of kept) {
      const canvas = readCanvas(store, projectId)
      if (!canvas) continue
      const { document } = canvas
      const all = [...document.windows, ...windows.filter(({ id }) => !document.windows.some((window) => window.id === id))]
      const isThere = (windowId: string) => all.some(({ id }) => id === windowId)
      const lines = connections.filter(
        (line) => isThere(line.fromWindowId) && isThere(line.toWindowId) && !document.connections.some(({ id }) => id === line.id),
      )
      saveCanvas(store, canvas, { ...document, windows: all, connections: [...document.connections, ...lines] })
    }
  }
}

/** The assets are deleted and restored also where a canvas can't be read. */
function readCanvas(store: LocalStore, projectId: string) {
  try {
    return findCanvas(store, projectId)
  } catch {
    return undefined
  }
}
