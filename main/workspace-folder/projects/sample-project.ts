import { readFile } from 'node:fs/promises'
import { join } from 'node:path'
import type { LocalProject } from '#schema/records/project'
import type { LocalStore } from '../../store'
import { isStarterProjectDocument } from '../../store/packages/starter-project'
import { canvasFileName, type EntityKind, readJson, readProjectManifest } from '../formats'
import { isCanvasDocument } from '#schema/canvas/read-canvas-document'
import type { EntityFolder } from '../scanning/capture'

/**
 * A new computer has made a sample project for itself before it was shown the folder, which brings the user's. Its own makes room
 * before anything is taken in, so that no World gets another name or a second folder, which all other computers would take in, too.
 * Answers whose folders have to follow.
 */
export async function makeRoomForSample(store: LocalStore, arriving: readonly EntityFolder[]): Promise<{ kind: EntityKind; id: string }[]> {
  const own = store.starterProject.findUntouchedStarter()
  for (const { kind, directory, scope } of own ? arriving : []) {
    const manifest = kind === 'project' ? await readProjectManifest(directory) : undefined
    if (manifest?.workspaceId !== scope.workspace.id || store.repositories.projects.get(manifest.projectId)) continue
    if (own && (await holdsSample(join(directory, canvasFileName)))) return removeSample(store, own, manifest.activeWorldId)
  }
  return []
}

async function holdsSample(canvasPath: string): Promise<boolean> {
  const bytes = await readFile(canvasPath).catch(() => undefined)
  if (!bytes?.includes('starterRole')) return false
  const document = await readJson(canvasPath)
  return isCanvasDocument(document) && isStarterProjectDocument(document)
}

/** Where the arriving one's World has come before it, that has another name for as long. */
function removeSample(store: LocalStore, { id, activeWorldId }: LocalProject, arrivedWorldId: string | null | undefined) {
  return store.write(() => {
    const { worlds } = store.repositories
    const [own, arrived] = [activeWorldId, arrivedWorldId].map((worldId) => (worldId ? worlds.getWorldRecord(worldId) : null))
    store.projects.deleteProject(id)
    const changed: { kind: EntityKind; id: string }[] = [{ kind: 'project', id }]
    if (!own || store.worldArchive.getWorldProjectBindings(own.id, { includeArchived: true }).length > 0) return changed
    store.worldArchive.archiveWorld(own.id)
    changed.push({ kind: 'world', id: own.id })
    if (!arrived?.name.startsWith(`${own.name}-`)) return changed
    store.worlds.updateWorld(arrived.id, { name: own.name })
    return [...changed, { kind: 'world' as const, id: arrived.id }]
  })
}
