import { isRecord, type JsonRecord } from '#schema/record-reading'
import { readProjectProductionRows, readSyncAssetBlobRows, readWorldDraftRows } from '../../db'
import { collectSyncBlobHashes } from '../blobs/collect-blob-hashes'
import type { StoreCore } from '../store-core'
import { withAwaitedWorld } from './awaited-world'
import { readLeftOut } from './left-out'

/** The whole project as the cloud keeps it. Production rows go as they are stored, deleted ones included. `known` is its canvas, if it was read. */
export function readProjectSyncPayload(core: StoreCore, projectId: string, known?: JsonRecord | null): JsonRecord {
  const stored = core.requireProject(projectId)
  const canvas = known === undefined ? core.repositories.canvasDocuments.get(projectId) : known
  const rows = readProjectProductionRows(core.db, projectId)
  const awaited = readLeftOut(core, stored.workspaceId).awaitedWorlds[projectId]
  const project = awaited ? { ...stored, activeWorldId: stored.activeWorldId ?? awaited.worldId } : stored
  const production = awaited ? withAwaitedWorld(rows, awaited) : rows
  const blobHashes = collectSyncBlobHashes({ project, canvas: withoutExports(canvas), production })
  return {
    schemaVersion: 1,
    project,
    canvas,
    production: { ...production, assetBlobs: readSyncAssetBlobRows(core.db, project.workspaceId, blobHashes) },
  }
}

/** A film can be exported anew on each device, and is larger than all its clips together. */
function withoutExports(value: unknown): unknown {
  if (Array.isArray(value)) return value.map(withoutExports)
  if (!isRecord(value)) return value
  return Object.fromEntries(
    Object.entries(value).flatMap(([field, item]) => (field === 'resultBlobHash' ? [] : [[field, withoutExports(item)]])),
  )
}

/** The whole world as the cloud keeps it, with the drafts that belong to no project. */
export function readWorldSyncSnapshot(core: StoreCore, worldId: string): JsonRecord {
  const bundle = core.repositories.worlds.getTravellingWorld(worldId)
  if (!bundle) throw new Error(`World ${worldId} was not found.`)
  const generationStates = core.repositories.worldAssetGenerationStates.list(worldId)
  const draftAssets = readWorldDraftRows(core.db, worldId)
  const blobHashes = collectSyncBlobHashes({ bundle, generationStates, draftAssets })
  return { bundle, generationStates, draftAssets, assetBlobs: readSyncAssetBlobRows(core.db, bundle.world.workspaceId, blobHashes) }
}
