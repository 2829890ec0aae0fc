import { join } from 'node:path'
import { isBlobHash } from '#schema/blob-hash'
import { isCanvasDocument } from '#schema/canvas/read-canvas-document'
import type { LocalCanvasMediaVersion } from '#schema/records/canvas-media-version'
import { readWorldBundle } from '#schema/worlds/read-world-bundle'
import { getCanvasExternalMediaDescriptor } from '../../store/canvas/canvas-external-media'
import type { Row } from '../../store/folders/workspace-scope-cache'
import {
  canvasFileName,
  cleanEntityName,
  entityDirectoryKind,
  type MediaVersionFile,
  mediaVersionListName,
  mediaVersionsDirectoryName,
  parseProjectManifest,
  parseWorkspaceScopeMarker,
  parseWorldManifest,
  projectManifestName,
  projectsDirectoryName,
  readMediaVersionList,
  scopeMarkerName,
  type WorkspaceScope,
  type WorldAsset,
  worldFileName,
  type WorldManifest,
  worldManifestName,
  worldsDirectoryName,
} from '../formats'
import { type MediaFile, projectFromManifest } from '../recycle-bin'
import { listSafeDirectories, type ReadReports, readSafeJson, type RepairSource, safePath } from './repair-sources'

/** A scope with the workspace ids that its copies may name: its own, and the one it had before an isolation. */
export interface RepairScope extends WorkspaceScope {
  workspaceIds: string[]
}

/** Whether the marker in a scope's copy names that scope; undefined when there is none. */
export async function hasOwnMarker(copyRoot: string, { relativeRoot, workspace, workspaceIds }: RepairScope): Promise<boolean | undefined> {
  const path = join(copyRoot, relativeRoot, scopeMarkerName)
  if (!(await safePath(copyRoot, path))) return undefined
  const marker = parseWorkspaceScopeMarker(await readSafeJson(copyRoot, path))
  if (!marker || !workspaceIds.includes(marker.workspaceId) || marker.kind !== workspace.kind) return false
  return marker.kind !== 'personal' || marker.ownerId === workspace.ownerId
}

/** Adds to the source what a copy of the workspace folder holds. Folders that a resolution moved aside carry no scope markers. */
export async function readFolderCopy(
  source: RepairSource,
  scopes: readonly RepairScope[],
  reports: ReadReports,
  { allowMissingMarker }: { allowMissingMarker: boolean },
): Promise<void> {
  for (const scope of scopes) {
    const scopeCopy = join(source.sourceKey, scope.relativeRoot)
    await reports.attempt(scopeCopy, async () => {
      if (!(await safePath(source.sourceKey, scopeCopy)) || !((await hasOwnMarker(source.sourceKey, scope)) ?? allowMissingMarker)) return
      for (const collection of ['', projectsDirectoryName, worldsDirectoryName]) {
        for (const directory of await listSafeDirectories(scopeCopy, join(scopeCopy, collection))) {
          const kind = entityDirectoryKind(directory)
          if (!kind) continue
          await reports.attempt(directory, async () => {
            const files = await (kind === 'project' ? readProjectCopy : readWorldCopy)(source, scope, directory, reports)
            for (const file of files) await reports.verify(source, scopeCopy, file)
          })
        }
      }
    })
  }
}

async function readProjectCopy(source: RepairSource, scope: RepairScope, directory: string, reports: ReadReports): Promise<MediaFile[]> {
  const manifest = parseProjectManifest(await readSafeJson(directory, join(directory, projectManifestName)))
  if (!manifest?.projectId || !scope.workspaceIds.includes(manifest.workspaceId)) return []
  const document = await readSafeJson(directory, join(directory, canvasFileName))
  if (!isCanvasDocument(document)) reports.skipped.add(join(directory, canvasFileName))
  const versionsFolder = join(directory, mediaVersionsDirectoryName)
  const history = (await safePath(directory, join(versionsFolder, mediaVersionListName))) ? await readMediaVersionList(directory) : []
  const mediaVersions = history.flatMap((file) => toMediaVersion(manifest.projectId, file) ?? [])
  source.projects.push({ project: projectFromManifest(manifest), document: isCanvasDocument(document) ? document : null, mediaVersions })
  return [
    ...manifest.assets.map(({ blobHash, relativePath }) => ({ blobHash, filePath: join(directory, relativePath) })),
    ...history.map(({ blobHash, fileName }) => ({ blobHash, filePath: join(versionsFolder, fileName) })),
  ]
}

async function readWorldCopy(source: RepairSource, scope: RepairScope, directory: string, reports: ReadReports): Promise<MediaFile[]> {
  const manifest = parseWorldManifest(await readSafeJson(directory, join(directory, worldManifestName)))
  if (!manifest?.worldId || !scope.workspaceIds.includes(manifest.workspaceId)) return []
  const bundle = readScopeWorld(await readSafeJson(directory, join(directory, worldFileName)), [scope])
  if (bundle?.world.id !== manifest.worldId || bundle.world.workspaceId !== manifest.workspaceId) {
    reports.skipped.add(directory)
    return []
  }
  source.worlds.push(bundle)
  source.worldDrafts.push(...manifest.assets.flatMap((asset) => toDraftRows(manifest, asset)))
  return manifest.assets.map(({ blobHash, relativePath }) => ({ blobHash, filePath: join(directory, relativePath) }))
}

/** A whole world of one of the scopes; in a personal one, only the owner's. */
export function readScopeWorld(value: unknown, scopes: readonly RepairScope[]) {
  const bundle = readWorldBundle(value)
  const { workspace } = scopes.find(({ workspaceIds }) => bundle && workspaceIds.includes(bundle.world.workspaceId)) ?? {}
  return workspace && (workspace.kind !== 'personal' || bundle?.world.ownerId === workspace.ownerId) ? bundle : undefined
}

function toMediaVersion(projectId: string, file: MediaVersionFile): LocalCanvasMediaVersion | undefined {
  const { versionId: id, windowId, blobHash, createdAt, fileName } = file
  const type = getCanvasExternalMediaDescriptor(fileName)
  if (!id || !windowId || !createdAt || !isBlobHash(blobHash) || !type || type.kind === 'audio') return undefined
  const unknown = { sizeBytes: null, width: null, height: null, durationSeconds: null, generationRunId: null, generationTaskId: null }
  const media = { mediaKind: type.kind, mimeType: type.mimeType, blobHash, source: 'generated' as const }
  return { id, projectId, windowId, ...media, ...unknown, generationSnapshot: {}, isCurrent: false, createdAt }
}

/** A draft as far as its world's folder tells. */
export function toDraftRows({ worldId, updatedAt }: WorldManifest, asset: WorldAsset): Row[] {
  const type = getCanvasExternalMediaDescriptor(asset.relativePath)
  if (asset.kind !== 'draft' || !asset.entityId || !isBlobHash(asset.blobHash) || type?.kind !== 'image') return []
  const row = {
    id: asset.entityId,
    project_id: null,
    world_id: worldId,
    target_kind: 'unclassified',
    label: asset.sourceTitle ?? cleanEntityName(asset.relativePath),
    blob_hash: asset.blobHash,
    mime_type: type.mimeType,
    size_bytes: asset.sizeBytes,
    generation_source_json: JSON.stringify({ source: 'workspace_silent_repair' }),
    status: 'draft',
    created_at: updatedAt,
    updated_at: updatedAt,
  }
  return [row]
}
