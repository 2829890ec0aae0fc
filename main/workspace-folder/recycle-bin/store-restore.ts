/*
 * Prepares the store's side of a restore in two phases. The dispatcher matches an item's kind and
 * snapshot to one of five preparers; each of them picks the item's own name, and those for
 * projects, worlds, world assets and drafts also check its identity first. The caller gets back an
 * object whose functions do the rest: one finds a name that is free, the other writes the records
 * under the name it is given. Names of others are read while preparing, so a prepared restore is
 * meant to be used soon, not kept.
 */
import { createUniqueNumberedEntityName } from '#schema/copy-names'
import { parseWorldStyle, serializeWorldStyle } from '#schema/production/styles/world-style'
import type { DraftAsset } from '#schema/records/draft-asset'
import type { LocalStore } from '../../store'
import { withoutUnsubmittedGeneration } from '../../store/packages/executable-generation'
import { type WorldAsset, worldAssetDirectoryNames } from '../formats'
import { INCOMPLETE_ITEM } from './node-restore'
import { findLiveEntity } from './recycle-bin-host'
import {
  isProjectTrashSnapshot,
  isWorldAssetTrashSnapshot,
  isWorldDraftTrashSnapshot,
  isWorldStyleTrashSnapshot,
  isWorldTrashSnapshot,
  type ProjectTrashSnapshot,
  type TrashEntry,
  type WorldAssetTrashSnapshot,
  type WorldDraftTrashSnapshot,
  type WorldStyleTrashSnapshot,
  type WorldTrashSnapshot,
} from './trash-item-format'

/** The store's half of bringing back a project, a world, a world asset or a draft. */
export interface StoreRestore {
  /** The name that it had. */
  name: string
  /** Where its image belongs in the world's folder, and its entry in that folder's manifest. */
  image?: { folderName: string; index: WorldAsset }
  /** The name itself, or with a number when another has it by now. It may be in every prompt, so it holds no word of the program's. */
  findFreeName(name: string): string
  /**
   * Writes the records back. Only a draft uses the path, since its record names the file; the
   * others ignore it.
   */
  restore(name: string, restoredPath: string): void
}

/** Fails, before anything has moved, for an item whose records don't fit it. */
export function prepareStoreRestore(store: LocalStore, entry: TrashEntry): StoreRestore {
  // The kind and the shape of the snapshot must both fit. The kind 'asset' covers three shapes,
  // which the snapshot's own type tells apart. An item without a snapshot passes none of the
  // guards and ends at the error.
  const { kind, snapshot } = entry.manifest
  if (kind === 'project' && isProjectTrashSnapshot(snapshot)) return prepareProject(store, entry, snapshot)
  if (kind === 'world' && isWorldTrashSnapshot(snapshot)) return prepareWorld(store, entry, snapshot)
  if (kind === 'asset' && isWorldAssetTrashSnapshot(snapshot)) return prepareWorldAsset(store, entry, snapshot)
  if (kind === 'asset' && isWorldDraftTrashSnapshot(snapshot)) return prepareDraft(store, entry, snapshot)
  if (kind === 'asset' && isWorldStyleTrashSnapshot(snapshot)) return prepareStyle(store, entry, snapshot)
  throw new Error(INCOMPLETE_ITEM)
}

/**
 * A style has no record of its own: it is a profile inside the world's style text, so bringing it
 * back means rewriting that text.
 */
function prepareStyle(store: LocalStore, { manifest }: TrashEntry, { style: removed }: WorldStyleTrashSnapshot): StoreRestore {
  const worldId = manifest.parentId ?? ''
  // A function, because the style is read twice: here for the names in use, and again in
  // `restore`, so that a change made in between isn't overwritten with the older text.
  const readStyle = () => parseWorldStyle(store.worlds.getWorld(worldId)?.world.style)
  const { profiles: others } = readStyle()
  return {
    name: removed.name,
    findFreeName: (name) => createUniqueNumberedEntityName(name, others, removed.id),
    restore(name) {
      const style = readStyle()
      // A profile that already has this id is replaced instead of doubled. The restored one goes
      // to the end of the list, whatever its place was.
      const profiles = [...style.profiles.filter(({ id }) => id !== removed.id), { ...removed, name }]
      store.worlds.updateWorld(worldId, { style: serializeWorldStyle({ ...style, profiles }) })
    },
  }
}

function prepareProject(store: LocalStore, { manifest, scope }: TrashEntry, { project, document }: ProjectTrashSnapshot): StoreRestore {
  // The snapshot must describe the entity that the manifest names, in the workspace whose bin
  // holds it. Otherwise a restore would write another project's records.
  if (project.id !== manifest.entityId || project.workspaceId !== scope.workspace.id) throw new Error('Project recovery identity mismatch.')
  const others = store.projects.listProjects()
  return {
    name: project.name,
    findFreeName: (name) => createUniqueNumberedEntityName(name, others, project.id),
    restore(name) {
      // Its world may have been deleted before it, and be back already.
      const worldId = project.activeWorldId ?? store.repositories.projects.getIncludingDeleted(project.id)?.activeWorldId
      // The project keeps its world only if that is live and in the same workspace. With the world
      // still in the bin, `activeWorldId` becomes null, and the project comes back without one.
      const world = worldId ? findLiveEntity(store, 'world', worldId) : null
      const activeWorldId = worldId && world?.workspaceId === project.workspaceId ? worldId : null
      store.projects.restoreProjectFromRecycleBin({ ...project, name, activeWorldId }, withoutUnsubmittedGeneration(document))
    },
  }
}

/**
 * The bindings are optional in a snapshot; without them the world comes back bound to no project
 * by this step.
 */
function prepareWorld(
  store: LocalStore,
  { manifest, scope }: TrashEntry,
  { bundle, projectBindings = [] }: WorldTrashSnapshot,
): StoreRestore {
  const { world } = bundle
  if (world.id !== manifest.entityId || world.workspaceId !== scope.workspace.id) throw new Error('World recovery identity mismatch.')
  const others = store.worlds.listWorlds()
  return {
    name: world.name,
    findFreeName: (name) => createUniqueNumberedEntityName(name, others, world.id),
    restore: (name) =>
      store.write(() => {
        // The world goes first, since the bindings refer to its id. Both are done inside one
        // `store.write`.
        store.worldArchive.restoreArchivedWorldFromRecycleBin({ ...bundle, world: { ...world, name } })
        store.worldArchive.restoreWorldProjectBindings(world.id, projectBindings)
      }),
  }
}

/**
 * One deletion can hold several records, but all must be of the manifest's entity. An empty list
 * is refused too, as the first record gives the name and the kind, which decides the image's
 * folder.
 */
function prepareWorldAsset(store: LocalStore, { manifest }: TrashEntry, { deletion, index }: WorldAssetTrashSnapshot): StoreRestore {
  const [asset] = deletion.assets
  if (
    !asset ||
    deletion.worldId !== manifest.parentId ||
    deletion.assets.some(({ selection }) => selection.entityId !== manifest.entityId)
  ) {
    throw new Error('World asset recovery identity mismatch.')
  }
  const others = store.repositories.worlds.listWorldAssetNames(deletion.worldId)
  return {
    name: asset.entity?.name ?? manifest.displayName,
    image: index && { folderName: worldAssetDirectoryNames[asset.selection.kind], index },
    findFreeName: (name) => createUniqueNumberedEntityName(name, others, manifest.entityId),
    restore: (name) => store.worldAssetDeletion.restoreWorldAssetsFromRecycleBin(deletion, name),
  }
}

function prepareDraft(store: LocalStore, { manifest }: TrashEntry, { draft, index }: WorldDraftTrashSnapshot): StoreRestore {
  const { worldId, projectId, sourceNodeId } = draft
  // The parent of a draft is its world, so both ids are compared before anything is read from the
  // store.
  if (draft.id !== manifest.entityId || worldId !== manifest.parentId) throw new Error('Draft recovery identity mismatch.')
  // A node has one open draft at most, and may have made that since.
  const isOfNode = (other: DraftAsset) => other.sourceNodeId === sourceNodeId && [projectId, null].includes(other.projectId)
  // Losing the link to its node keeps the draft from becoming a second open one. For a draft of
  // project p1 and node n, another draft of n counts if its project is p1 or null, but not if it
  // is p2.
  const restored = store.drafts.listDraftAssets({ worldId }).some(isOfNode) ? { ...draft, sourceNodeId: null } : draft
  return {
    name: draft.label ?? manifest.displayName,
    image: { folderName: '', index },
    // A draft's label needn't be unique, so it is taken as it is, even when another draft has the
    // same.
    findFreeName: (name) => name,
    restore: (label, filePath) => store.drafts.restoreWorldDraftFromRecycleBin(restored, filePath, label),
  }
}
