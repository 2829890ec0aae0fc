/*
 * Renames a project or a World in the store and on disk together, and applies other World changes
 * to the store alone. The two exported functions hand renameEntity an update and its reversal; it
 * picks the target folder, updates the store, moves the folder and then writes it anew from the
 * store. Renames run inside mutateWorkspace, while a patch that keeps the name goes around it.
 */
import { trimEntityName } from '#schema/entity-names'
import type { WorldPatch } from '#schema/records/new-world-records'
import type { LocalProject } from '#schema/records/project'
import type { WorldRecord } from '#schema/records/world'
import type { EntityKind } from '../formats'
import { isOwnDestination, placeFor, provideEntityFolder, renameEntityDirectory, renameUnlessHeld } from '../mirror/entity-folders'
import { createTurnLimit } from '../mirror/indexed-files'
import { reconcileFromStore } from '../mirror/mirror-entity'
import type { FolderContext } from '../service/folder-context'
import { mutateWorkspace } from '../service/write-gate'

interface Rename<Entity> {
  kind: EntityKind
  id: string
  name: string
  update: () => Entity
  rollBack: () => unknown
}

export function renameProject(context: FolderContext, id: string, name: string): Promise<LocalProject> {
  const { projects } = context.store
  return mutateWorkspace(context, () => {
    const before = context.store.requireProject(id)
    const update = () => projects.renameProject(id, name)
    return renameEntity(context, { kind: 'project', id, name, update, rollBack: () => projects.renameProject(id, before.name) })
  })
}

export async function updateWorld(context: FolderContext, id: string, patch: WorldPatch): Promise<WorldRecord> {
  const { worlds, repositories } = context.store
  const update = () => worlds.updateWorld(id, patch)
  // Asked again inside mutateWorkspace, because another rename may have given the World this name
  // in the meantime.
  const keepsName = () => patch.name === undefined || patch.name === repositories.worlds.requireWorld(id).name
  // Texts wait for no drive: the folder follows with the next scan.
  if (keepsName()) return update()
  return mutateWorkspace(context, async () => {
    const { name, lore, style, status } = repositories.worlds.requireWorld(id)
    if (patch.name === undefined || keepsName()) return update()
    return renameEntity(context, {
      kind: 'world',
      id,
      name: patch.name,
      update,
      // The patch may change more than the name, so all four fields go back to what they were.
      rollBack: () => worlds.updateWorld(id, { name, lore, style, status }),
    })
  })
}

/** The entity and its folder get the name together, or neither does. Only a folder that another program holds follows later. */
async function renameEntity<Entity>(context: FolderContext, { kind, id, name, update, rollBack }: Rename<Entity>): Promise<Entity> {
  const folder = await provideEntityFolder(context, kind, id)
  if (!folder) return update()
  const target = await placeFor(context, folder, { id, name: trimEntityName(name) })
  // The error is held back here, so that update gets to throw its own first.
  const refusal = await isOwnDestination(folder.directory, target).then(
    () => undefined,
    (error: unknown) => error,
  )
  // The store's refusal comes first: it is the one that the interface has words for.
  const entity = context.store.write(() => {
    const updated = update()
    // This is outside the try below, so rollBack does not run for it: undoing the update is left
    // to the write.
    if (refusal) throw refusal
    return updated
  })
  context.pending.markDirty(kind, id)
  // Follows where the folder is now. If the move itself fails, it still names the old place, and
  // the recovery starts from there.
  let directory = folder.directory
  try {
    directory = await renameUnlessHeld(context, directory, target)
    // For a folder that is held, this is skipped, and the dirty mark set above leaves the work to
    // a later scan.
    if (directory === target) await reconcileFromStore(context, kind, id, createTurnLimit())
    return entity
  } catch (error) {
    try {
      rollBack()
      await renameEntityDirectory(context, directory, folder.directory)
    } catch (recoveryError) {
      throw new AggregateError([error, recoveryError], 'Workspace rename failed; recovery could not finish. Files were preserved.')
    }
    throw error
  } finally {
    context.saveBaseline()
  }
}
