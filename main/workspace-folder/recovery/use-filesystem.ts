import { mkdir, rm } from 'node:fs/promises'
import { join } from 'node:path'
import { createEmptyDocument } from '#schema/canvas/canvas-document'
import { isCanvasDocument } from '#schema/canvas/read-canvas-document'
import { readWorldBundle } from '#schema/worlds/read-world-bundle'
import type { LocalStore } from '../../store'
import {
  accessibleScopes,
  atomicWriteJson,
  canvasFileName,
  entityDirectoryName,
  type EntityKind,
  indexEntityDirectories,
  projectManifestName,
  readJson,
  readProjectManifest,
  readWorldManifest,
  stableWorldFileBundle,
  type WorkspaceScope,
  worldFileName,
  worldManifestName,
} from '../formats'
import { keepLosingVersion } from '../mirror/document-files'
import { createTrashItem, takeEntitySnapshot } from '../recycle-bin'

type EntitySnapshot = ReturnType<typeof takeEntitySnapshot>

/**
 * Lets the folder win: what it lacks goes to the recycle bin, and an entity whose document it has lost starts empty, with the
 * store's version in a file beside it.
 * The folders of the new items are added to `itemPaths` as they are made.
 */
export async function yieldToFilesystem(store: LocalStore, rootPath: string, itemPaths: string[]): Promise<void> {
  for (const kind of ['project', 'world'] as const) {
    for (const scope of accessibleScopes(store, rootPath)) {
      const folders = await indexEntityDirectories(scope.rootPath, kind)
      const entities = kind === 'project' ? store.projects.listProjects() : store.worlds.listWorlds()
      for (const { id, name } of entities.filter(({ workspaceId }) => workspaceId === scope.workspace.id)) {
        const [directory] = folders.get(id) ?? []
        if (directory) {
          await (kind === 'project' ? resetDamagedCanvas(store, id, directory) : resetDamagedWorld(store, id, directory))
          continue
        }
        itemPaths.push(await createItemFromStore(store, rootPath, scope, kind, { id, name }))
        if (kind === 'project') store.projects.archiveProjectForRecycleBin(id)
        else store.worldArchive.archiveWorld(id)
      }
    }
  }
}

async function createItemFromStore(
  store: LocalStore,
  rootPath: string,
  scope: WorkspaceScope,
  kind: EntityKind,
  entity: { id: string; name: string },
) {
  const snapshot = takeEntitySnapshot(store, kind, entity.id)
  const sourcePath = join(scope.rootPath, entityDirectoryName(entity.name, `.${kind}`))
  const { itemPath } = await createTrashItem(
    { rootPath, scope, sourcePath, kind, entityId: entity.id, displayName: entity.name, snapshot },
    { fill: (path) => writeBareFolder(path, snapshot), undo: (path) => rm(path, { recursive: true, force: true }) },
  )
  return itemPath
}

/** The manifest and the document. The files of nodes and assets are written from the store when it is restored. */
async function writeBareFolder(directory: string, snapshot: EntitySnapshot): Promise<void> {
  await mkdir(directory)
  const { id, workspaceId, name, updatedAt } = snapshot.type === 'project' ? snapshot.project : snapshot.bundle.world
  const manifest = { format: `tovan-${snapshot.type}-directory`, version: 1, workspaceId, name, assets: [], updatedAt }
  if (snapshot.type === 'project') {
    const canvasHash = await atomicWriteJson(join(directory, canvasFileName), snapshot.document ?? createEmptyDocument('solo'))
    await atomicWriteJson(join(directory, projectManifestName), { ...manifest, projectId: id, canvasHash })
  } else {
    await atomicWriteJson(join(directory, worldFileName), stableWorldFileBundle(snapshot.bundle))
    await atomicWriteJson(join(directory, worldManifestName), { ...manifest, worldId: id })
  }
}

async function resetDamagedCanvas(store: LocalStore, projectId: string, directory: string): Promise<void> {
  if (isCanvasDocument(await readJson(join(directory, canvasFileName)))) return
  const stored = store.canvas.getCanvasDocument(projectId)
  if (stored) await keepLosingVersion(join(directory, canvasFileName), stored, 'studio')
  const document = createEmptyDocument('solo')
  store.canvas.saveCanvasDocument(projectId, document)
  await atomicWriteJson(join(directory, canvasFileName), document)
  const manifest = await readProjectManifest(directory)
  if (manifest) await atomicWriteJson(join(directory, projectManifestName), { ...manifest, canvasHash: null, assets: [] })
}

async function resetDamagedWorld(store: LocalStore, worldId: string, directory: string): Promise<void> {
  const stored = store.worlds.getWorld(worldId)
  if (!stored || readWorldBundle(await readJson(join(directory, worldFileName)))) return
  await keepLosingVersion(join(directory, worldFileName), stableWorldFileBundle(stored), 'studio')
  const emptied = store.worlds.replaceWorldBundle({
    world: stored.world,
    characters: [],
    characterAssets: [],
    scenes: [],
    sceneAssets: [],
    props: [],
    propAssets: [],
    sharedAssets: [],
    assetImageVersions: [],
  })
  await atomicWriteJson(join(directory, worldFileName), stableWorldFileBundle(emptied))
  const manifest = await readWorldManifest(directory)
  if (manifest) await atomicWriteJson(join(directory, worldManifestName), { ...manifest, assets: [] })
}
