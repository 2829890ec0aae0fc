/*
 * Builds the surroundings that tests of the recycle bin run in: a store, a temporary workspace
 * folder with its marker files, and a `RecycleBin` on a host whose callbacks mostly do nothing.
 * The returned `addProject` then fills the store and the folder with matching content, so that a
 * test can delete and restore it. Store, folder and host are handed out as well, for a test to
 * inspect or change.
 */
import { mkdirSync, mkdtempSync, rmSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { onTestFinished } from 'vitest'
import type { LocalStore } from '../../store'
import { addTestBlob, openTestStore } from '../../store/test-store'
import { atomicWriteJson, createScopeMarker, entityDirectoryName, indexEntityDirectories, scopeForWorkspace } from '../formats'
import { RecycleBin, type RecycleBinDeps } from './recycle-bin'

/** A real store and a real folder with its recycle bin. Nothing mirrors the store: `addProject` writes a project's folder once. */
export async function openTestBin(store: LocalStore = openTestStore()) {
  const rootPath = mkdtempSync(join(tmpdir(), 'tovan-bin-'))
  // Registered as soon as the folder exists, so that it goes even when a later step of the setup
  // fails.
  onTestFinished(() => rmSync(rootPath, { recursive: true, force: true }))
  const scope = scopeForWorkspace(store, rootPath, store.creationWorkspace().id)!
  mkdirSync(scope.rootPath)
  await atomicWriteJson(join(scope.rootPath, '.tovan-scope.json'), createScopeMarker(scope))
  const marker = { format: 'tovan-workspace-directory', version: 1, workspaceId: 'folder', logicalWorkspaceId: scope.workspace.id }
  await atomicWriteJson(join(rootPath, '.tovan-workspace.json'), marker)
  store.workspaces.setLocalWorkspaceFolderPath(rootPath)
  const nothing = async () => {}
  // The system's trash always refuses here, so a test that needs it to work must replace
  // `trashItem`.
  const host: RecycleBinDeps = {
    store,
    platform: { trashItem: () => Promise.reject(new Error('No trash on this drive.')), showItemInFolder: nothing, openPath: nothing },
    getRootPath: () => rootPath,
    requireActiveRoot: () => rootPath,
    // Work runs at once, with no queue or lock around it. Tests get no protection from overlapping
    // changes here.
    mutateWorkspace: (work) => work(),
    settleDeletions: nothing,
    // Reads the folder anew at each call, so it also finds directories that a test has just moved
    // or renamed.
    findEntityDirectory: async (where, kind, id) => (await indexEntityDirectories(where.rootPath, kind)).get(id)?.[0],
    unwatchEntity: () => {},
    hasStayed: async () => false,
    reconcileFromStore: nothing,
    acknowledgeClientEntityDeletion: nothing,
    markDirty: () => {},
    requestFullScan: () => {},
    announceChange: () => {},
  }

  /** With an image node for each title, whose file is the only copy unless another project has that title too. */
  async function addProject(name: string, titles: string[], data: object = {}) {
    const project = store.projects.createProject(name)
    const directory = join(scope.rootPath, entityDirectoryName(name, '.project'))
    mkdirSync(directory)
    const assets = titles.map((title) => {
      const blobHash = addTestBlob(store, title)
      // The first file under the asset root is taken for the blob just added. That holds because
      // each pass points the record at the project's folder, which leaves the root without older
      // entries.
      const [stored] = store.blobs.listAssetFilesBeginningWith(store.assetRoot)
      writeFileSync(join(directory, `${title}.png`), title)
      store.blobs.replaceAssetFilePath(blobHash, stored!.filePath, join(directory, `${title}.png`))
      // Removed only after the record points at the project's file, which from then on is the one
      // copy.
      rmSync(stored!.filePath)
      // The title serves as file name, node id and content alike. The size is right only for
      // titles of one-byte characters.
      return { relativePath: `${title}.png`, windowId: title, kind: 'image', blobHash, sizeBytes: title.length, modifiedAtMs: 0 }
    })
    // The first node is joined to each of the others: titles a, b and c give a to b and a to c.
    // `data` is spread last, so it can also override the image's hash.
    const document = {
      windows: assets.map(({ windowId: id, blobHash }) => ({
        id,
        title: id,
        type: 'image-generation',
        data: { imageBlobHash: blobHash, ...data },
      })),
      connections: titles.slice(1).map((title) => ({ id: `to ${title}`, fromWindowId: titles[0], toWindowId: title })),
    }
    // The same document goes into the store and into `canvas.json`, so neither side has anything
    // newer than the other.
    store.canvas.saveCanvasDocument(project.id, document)
    await atomicWriteJson(join(directory, 'canvas.json'), document)
    const manifest = {
      format: 'tovan-project-directory',
      version: 1,
      projectId: project.id,
      workspaceId: project.workspaceId,
      name,
      assets,
    }
    await atomicWriteJson(join(directory, '.tovan-project.json'), manifest)
    return { id: project.id, directory, document, blobHashes: assets.map(({ blobHash }) => blobHash) }
  }

  return { store, rootPath, scope, host, bin: new RecycleBin(host), addProject }
}
