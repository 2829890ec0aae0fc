import { join } from 'node:path'
import type { RecycleBinItem } from '#bridge/local-store/workspace-folder'
import { isCanvasDocument } from '#schema/canvas/read-canvas-document'
import { type LocalProject, PROJECT_DOCUMENT_STORAGE_PREFIX } from '#schema/records/project'
import type { LocalStore } from '../../store'
import {
  canvasFileName,
  type EntityKind,
  type ProjectManifest,
  readJson,
  readProjectManifest,
  type WorkspaceScope,
  worldFileName,
} from '../formats'
import { moveWithoutOverwrite } from '../paths/safe-move'
import { ENTITY_LABELS, type RecycleBinHost, requireEntityPlace } from './recycle-bin-host'
import { toRecycleBinItem } from './recycle-previews'
import { relocateRegisteredFiles } from './registered-files'
import type { ProjectTrashSnapshot, WorldTrashSnapshot } from './trash-item-format'
import { cleanupTrashItemMetadata, moveToTrash } from './trash-moves'

/** The folder goes first: the store only forgets what can be brought back. */
export async function archiveEntity(host: RecycleBinHost, kind: EntityKind, entityId: string): Promise<RecycleBinItem> {
  const { store } = host
  const { rootPath, scope, name } = requireEntityPlace(host, kind, entityId)
  await host.reconcileFromStore(kind, entityId)
  const sourcePath = await host.findEntityDirectory(scope, kind, entityId)
  if (!sourcePath) throw new Error(`${ENTITY_LABELS[kind]} folder was not found. Rescan the Workspace before deleting it.`)
  try {
    const snapshot = takeEntitySnapshot(store, kind, entityId)
    host.unwatchEntity(sourcePath)
    const entry = await moveToTrash({ rootPath, scope, sourcePath, kind, entityId, displayName: name, snapshot })
    try {
      store.write(() => {
        if (kind === 'project') store.projects.archiveProjectForRecycleBin(entityId)
        else store.worldArchive.archiveWorld(entityId)
        relocateRegisteredFiles(store, sourcePath, entry.payloadPath)
      })
    } catch (error) {
      await moveWithoutOverwrite(entry.payloadPath, sourcePath)
      await cleanupTrashItemMetadata(entry.itemPath)
      throw error
    }
    await host.acknowledgeClientEntityDeletion(kind, entityId)
    return toRecycleBinItem(entry)
  } finally {
    host.requestFullScan()
  }
}

/** For the folder of an entity that the store has deleted without the folder service, as the cloud sync and agents do. */
export async function moveDeletedEntityToTrash(
  host: Pick<RecycleBinHost, 'store' | 'requireActiveRoot'>,
  scope: WorkspaceScope,
  kind: EntityKind,
  entityId: string,
  sourcePath: string,
): Promise<void> {
  const snapshot =
    kind === 'project'
      ? await readDeletedProject(host.store, entityId, sourcePath)
      : {
          type: 'world',
          bundle: await readJson(join(sourcePath, worldFileName)),
          projectBindings: host.store.worldArchive.getEarlierProjectBindings(entityId),
        }
  const entry = await moveToTrash({ rootPath: host.requireActiveRoot(), scope, sourcePath, kind, entityId, snapshot })
  relocateRegisteredFiles(host.store, sourcePath, entry.payloadPath)
}

export function takeEntitySnapshot(store: LocalStore, kind: EntityKind, entityId: string): ProjectTrashSnapshot | WorldTrashSnapshot {
  if (kind === 'project') return { type: kind, project: store.requireProject(entityId), document: store.canvas.getCanvasDocument(entityId) }
  const bundle = store.worlds.getWorld(entityId)
  if (!bundle) throw new Error(`World ${entityId} could not be read before deletion.`)
  return { type: kind, bundle, projectBindings: store.worldArchive.getWorldProjectBindings(entityId, { includeArchived: true }) }
}

export function projectFromManifest({ projectId: id, workspaceId, name, activeWorldId = null, updatedAt }: ProjectManifest): LocalProject {
  return { id, workspaceId, name, documentStorageKey: PROJECT_DOCUMENT_STORAGE_PREFIX + id, activeWorldId, createdAt: updatedAt, updatedAt }
}

/** What the store still keeps of the project is at least as new as its files. */
async function readDeletedProject(store: LocalStore, projectId: string, directory: string): Promise<ProjectTrashSnapshot | undefined> {
  const manifest = await readProjectManifest(directory)
  const kept = store.repositories.projects.getIncludingDeleted(projectId)
  // Its world may have been deleted with it, and is found again when both come back.
  const project = kept
    ? { ...kept, activeWorldId: kept.activeWorldId ?? manifest?.activeWorldId ?? null }
    : manifest && projectFromManifest(manifest)
  const document = store.repositories.canvasDocuments.get(projectId) ?? (await readJson(join(directory, canvasFileName)))
  return project && { type: 'project', project, document: isCanvasDocument(document) ? document : null }
}
