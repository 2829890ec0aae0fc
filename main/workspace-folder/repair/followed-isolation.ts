import { join } from 'node:path'
import { isRecord } from '#schema/record-reading'
import { collectBlobHashesFromJsonValue, rewriteJsonValue } from '#schema/worlds/reference-rewriting'
import type { LocalStore } from '../../store'
import { rewriteWorkspaceScopeCache } from '../../store/folders/workspace-scope-cache'
import {
  atomicWriteJson,
  canvasFileName,
  type EntityKind,
  type FormerMarker,
  listEntityDirectories,
  projectManifestName,
  readJson,
  readWorkspaceMarker,
  type WorkspaceMarker,
  type WorkspaceScope,
  type WorkspaceSnapshot,
  worldFileName,
  worldManifestName,
} from '../formats'
import { isolatedId, listBundleIds } from './isolation-journal'
import { listFileIds, readNamedWorkspace } from './isolation-planning'

const ENTITY_FILES = {
  project: [projectManifestName, canvasFileName],
  world: [worldManifestName, worldFileName],
} as const

/** Whether another computer has given the content of this very folder ids of its own, as to a copy. */
export function isIsolatedElsewhere(store: LocalStore, known: WorkspaceSnapshot | undefined, marker: WorkspaceMarker | undefined): boolean {
  return known !== undefined && marker !== undefined && listScopesSince(store, known, marker) !== undefined
}

/** What this computer has of the folder gets the same ids, and keeps what was still to be written there. */
export function followIsolation(store: LocalStore, known: WorkspaceSnapshot, marker: WorkspaceMarker): void {
  const { rootPath } = known
  const scopes = listScopesSince(store, known, marker)
  const [source, target] = [store.workspaces.getRegisteredLocalWorkspaceScope(rootPath), scopes?.at(-1)]
  if (!scopes || !source || !target) return
  const projects = store.projects.listProjects().filter(({ workspaceId }) => workspaceId === source)
  const canvases = projects.flatMap(({ id }) => {
    const document = store.canvas.getCanvasDocument(id)
    return document ? [{ id, document }] : []
  })
  const worlds = store.worlds
    .listWorlds()
    .flatMap(({ id, workspaceId }) => (workspaceId === source ? (store.worlds.getWorld(id) ?? []) : []))
  const cache = store.workspaces.captureWorkspaceScopeCache(
    source,
    projects.map(({ id }) => id),
  )
  const ids = new Map([
    ...listNewIds(scopes, [...worlds.flatMap(listBundleIds), ...Object.values(cache).flatMap((rows) => rows.map(({ id }) => id))]),
    [source, target],
    [known.workspaceId, marker.workspaceId],
  ])
  store.write(() => {
    const { [source]: _, ...others } = store.folderBindings.getScopeRoots()
    store.folderBindings.setScopeRoots({ ...others, [target]: rootPath })
    store.workspaces.bindLocalWorkspaceScope(rootPath, target)
    store.workspaces.restoreIsolatedWorkspaceCache(target, rewriteJsonValue(worlds, ids), rewriteWorkspaceScopeCache(cache, ids), [
      ...collectBlobHashesFromJsonValue(canvases),
    ])
    for (const { id, document } of rewriteJsonValue(canvases, ids))
      store.canvas.saveCanvasDocument(id, document, { updateProjectModifiedAt: false })
    store.workspaces.rewriteWorkspaceFolderSnapshots(rootPath, (snapshot) => rewriteJsonValue(snapshot, ids))
  }, 'none')
}

/** For what a computer that hadn't heard of the new ids has still written under the former ones. */
export async function renewFormerIds(rootPath: string, scope: WorkspaceScope): Promise<void> {
  const marker = await readWorkspaceMarker(rootPath)
  if (!marker?.former || marker.logicalWorkspaceId !== scope.workspace.id) return
  for (const [kind, names] of Object.entries(ENTITY_FILES)) {
    for (const directory of await listEntityDirectories(scope.rootPath, kind as EntityKind)) {
      const source = readNamedWorkspace(await readJson(join(directory, names[0])))
      const scopes = listScopesAfter(marker, ({ logicalWorkspaceId }) => logicalWorkspaceId === source)
      if (!source || !scopes) continue
      const files = await Promise.all(
        names.map(async (name) => ({ path: join(directory, name), before: await readJson(join(directory, name)) })),
      )
      const ids = new Map([...listNewIds(scopes, files.flatMap(listFileIds)), [source, scope.workspace.id]])
      // The manifest comes last: until then, the others are found to be still under the former ids.
      for (const { path, before } of files.toReversed()) if (isRecord(before)) await atomicWriteJson(path, rewriteJsonValue(before, ids))
    }
  }
}

/** Those that the folder has had since this computer has read it last. */
function listScopesSince(store: LocalStore, known: WorkspaceSnapshot, marker: WorkspaceMarker): string[] | undefined {
  const own = store.workspaces.getRegisteredLocalWorkspaceScope(known.rootPath)
  const scopes = listScopesAfter(marker, (former) => former.workspaceId === known.workspaceId && former.logicalWorkspaceId === own)
  // Another folder here may have got the ids, as another copy of the same.
  return scopes?.some((scope) => scope in store.folderBindings.getScopeRoots()) ? undefined : scopes
}

/** In their order. */
function listScopesAfter({ logicalWorkspaceId, former = [] }: WorkspaceMarker, isLast: (marker: FormerMarker) => boolean) {
  const last = former.findIndex(isLast)
  if (last < 0 || !logicalWorkspaceId) return undefined
  return [logicalWorkspaceId, ...former.slice(0, last).map((marker) => marker.logicalWorkspaceId)].reverse()
}

function listNewIds(scopes: readonly string[], ids: readonly unknown[]): [string, string][] {
  return ids.flatMap((id) => (typeof id === 'string' ? [[id, scopes.reduce((last, scope) => isolatedId(scope, last), id)]] : []))
}
