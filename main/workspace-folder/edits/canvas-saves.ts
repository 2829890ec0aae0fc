import type { CanvasSaveOptions } from '#bridge/local-store/projects'
import type { CanvasDocument } from '#schema/canvas/canvas-document'
import type { JsonRecord } from '#schema/record-reading'
import { type CanvasSaveResult, hasCanvasProjectContentChanged, type VersionedCanvasDocument } from '#schema/records/canvas-document'
import { scopeForWorkspace } from '../formats'
import { recycleBinHost } from '../mirror/mirror-entity'
import { listNodes } from '../projects/node-content'
import { isCanvasEditedOutside } from '../projects/project-folder'
import { provideProjectFolder, reconcileProjectFromStore, writeCanvas } from '../projects/write-project'
import { moveCanvasNodesToRecycleBin, returnCanvasNodeFiles } from '../recycle-bin'
import type { FolderContext } from '../service/folder-context'
import { mutateWorkspace } from '../service/write-gate'

const MERGE_ATTEMPTS = 5

/** Without a revision it saves over whatever is stored. Nodes that it removes go to the recycle bin, and those that return come back. */
export function saveCanvasDocument(
  context: FolderContext,
  projectId: string,
  document: JsonRecord,
  expectedRevision: number | undefined,
  options?: CanvasSaveOptions,
): Promise<CanvasSaveResult> {
  return mutateWorkspace(context, () =>
    expectedRevision === undefined
      ? saveUntilWon(context, projectId, () => document, options).then((snapshot) => ({ saved: true, snapshot }))
      : save(context, projectId, document, expectedRevision, options),
  )
}

export function mergeCanvasDocument(
  context: FolderContext,
  projectId: string,
  document: CanvasDocument,
  base: CanvasDocument | null,
  options?: CanvasSaveOptions,
): Promise<VersionedCanvasDocument> {
  return mutateWorkspace(context, () =>
    saveUntilWon(context, projectId, () => context.store.canvas.uniteWithStored(projectId, document, base), options),
  )
}

async function saveUntilWon(context: FolderContext, projectId: string, createDocument: () => JsonRecord, options?: CanvasSaveOptions) {
  for (let attempt = 0; attempt < MERGE_ATTEMPTS; attempt++) {
    const { saved, snapshot } = await save(
      context,
      projectId,
      createDocument(),
      context.store.canvas.getCanvasDocumentRevision(projectId),
      options,
    )
    if (saved && snapshot) return snapshot
  }
  throw new Error(`Project ${projectId} changed repeatedly while synchronizing its Workspace folder.`)
}

async function save(
  context: FolderContext,
  projectId: string,
  document: JsonRecord,
  revision: number,
  options?: CanvasSaveOptions,
): Promise<CanvasSaveResult> {
  const { store } = context
  const saveInStore = () => store.canvas.saveCanvasDocumentIfRevision(projectId, document, revision, options)
  const isMapped = scopeForWorkspace(store, context.requireActiveRoot(), store.requireProject(projectId).workspaceId) !== undefined
  if (!isMapped || revision !== store.canvas.getCanvasDocumentRevision(projectId)) return saveInStore()

  const stored = store.canvas.peekCanvasDocument(projectId)
  const [before, after] = [listNodeIds(stored), listNodeIds(document)]
  const [removed, added] = [[...before].filter((id) => !after.has(id)), [...after].filter((id) => !before.has(id))]
  if (!hasCanvasProjectContentChanged(stored, document)) await assertNotEditedOutside(context, projectId)
  const result =
    stored && removed.length > 0 ? await saveWithRecycledNodes(context, projectId, stored, removed, saveInStore) : saveInStore()
  if (!result.saved) return result

  context.pending.markDirty('project', projectId)
  try {
    if (added.length > 0) await returnCanvasNodeFiles(recycleBinHost(context), projectId, added)
    const folder = await provideProjectFolder(context, projectId)
    if (folder) await writeCanvas(context, folder, document)
  } catch (error) {
    // The edit is saved. The scan that follows tries again, and shows what fails then.
    console.warn('[TovanStudio][local-workspace] A saved canvas could not be written to its folder.', error)
  }
  return result
}

async function saveWithRecycledNodes(
  context: FolderContext,
  projectId: string,
  stored: JsonRecord,
  removed: string[],
  saveInStore: () => CanvasSaveResult,
): Promise<CanvasSaveResult> {
  const host = recycleBinHost(context)
  await reconcileProjectFromStore(context, projectId)
  await moveCanvasNodesToRecycleBin(host, projectId, stored, removed)
  let result: CanvasSaveResult | undefined
  try {
    result = saveInStore()
    return result
  } finally {
    if (!result?.saved) await returnFiles()
  }

  function returnFiles() {
    return returnCanvasNodeFiles(host, projectId, removed).catch((cause: unknown) => {
      throw new Error('Could not restore every archived file. Recovery entries were preserved.', { cause })
    })
  }
}

/** Mere panning must not make the stored canvas a rival of an edit that the scan is about to take in. */
async function assertNotEditedOutside(context: FolderContext, projectId: string): Promise<void> {
  const folder = await provideProjectFolder(context, projectId).catch(() => undefined)
  if (!folder || !isCanvasEditedOutside(context, folder)) return
  context.pending.noteChangeIn(folder.directory)
  throw new Error('Workspace project changed externally; rescan before saving navigation.')
}

function listNodeIds(document: JsonRecord | null): Set<string> {
  return new Set(listNodes(document).map(({ id }) => id))
}
