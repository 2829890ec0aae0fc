import type { JsonRecord } from '#schema/record-reading'
import { readProjectProductionRows, readSyncAssetBlobRows, readWorldDraftRows } from '../../db'
import { collectSyncBlobHashes } from '../blobs/collect-blob-hashes'
import type { StoreCore } from '../store-core'

/** The whole project as the cloud keeps it. Production rows go as they are stored, deleted ones included. */
export function readProjectSyncPayload(core: StoreCore, projectId: string): JsonRecord {
  const project = core.requireProject(projectId)
  const canvas = core.repositories.canvasDocuments.get(projectId)
  const production = readProjectProductionRows(core.db, projectId)
  const blobHashes = collectSyncBlobHashes({ project, canvas, production })
  return {
    schemaVersion: 1,
    project,
    canvas,
    production: { ...production, assetBlobs: readSyncAssetBlobRows(core.db, project.workspaceId, blobHashes) },
  }
}

/** The whole world as the cloud keeps it, with the drafts that belong to no project. */
export function readWorldSyncSnapshot(core: StoreCore, worldId: string): JsonRecord {
  const bundle = core.repositories.worlds.getWorld(worldId)
  if (!bundle) throw new Error(`World ${worldId} was not found.`)
  const generationStates = core.repositories.worldAssetGenerationStates.list(worldId)
  const draftAssets = readWorldDraftRows(core.db, worldId)
  const blobHashes = collectSyncBlobHashes({ bundle, generationStates, draftAssets })
  return { bundle, generationStates, draftAssets, assetBlobs: readSyncAssetBlobRows(core.db, bundle.world.workspaceId, blobHashes) }
}
