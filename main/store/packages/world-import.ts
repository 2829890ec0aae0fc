import type { PackageImportMode } from '#bridge/local-store/packages'
import { createUniqueCopyName, createUniqueNumberedEntityName } from '#schema/copy-names'
import { type ArrivingWorldBundle, WORLD_ASSET_KINDS } from '#schema/records/world'
import { settleMergedImages, withWorkOfBoth } from '#schema/worlds/merged-images'
import type { IdMap } from '#schema/worlds/reference-rewriting'
import { withReplacedTexts } from '#schema/worlds/replaced-texts'
import { duplicateWorldBundleWithMap, mergeWorldBundles } from '#schema/worlds/world-bundle-copy'
import type { StoreCore } from '../store-core'

export interface ArrivingWorld {
  bundle: ArrivingWorldBundle
  mode: PackageImportMode
  /** Where it is going to be. */
  workspaceId: string
  /** What the copy calls the records of a duplicated world. */
  replacements: IdMap
  removedAssetCount?: number
}

/** What another account has is neither changed nor brought back by a package: then the import makes a copy. */
export function resolvePackageImportMode(
  core: StoreCore,
  table: 'worlds' | 'projects',
  id: string,
  requested: PackageImportMode = 'replace',
): PackageImportMode {
  const { worlds, projects } = core.repositories
  const workspaceId = (table === 'worlds' ? worlds.findWorldStanding(id) : projects.getIncludingDeleted(id))?.workspaceId
  return workspaceId === undefined || core.accessibleWorkspaceIds().includes(workspaceId) ? requested : 'duplicate'
}

/** What to store, told within the write that stores it. A world that belongs to a project has to be in that one's workspace. */
export function planWorldImport(
  core: StoreCore,
  bundle: ArrivingWorldBundle,
  requested?: PackageImportMode,
  projectWorkspaceId?: string,
): ArrivingWorld {
  const { worlds } = core.repositories
  const { id, name } = bundle.world
  const resolved = resolvePackageImportMode(core, 'worlds', id, requested)
  const stored = resolved === 'duplicate' ? null : worlds.getWorldRecordIncludingDeleted(id)
  const isElsewhere = stored !== null && projectWorkspaceId !== undefined && stored.workspaceId !== projectWorkspaceId
  const workspaceId = projectWorkspaceId ?? stored?.workspaceId ?? core.creationWorkspace().id
  if (resolved === 'duplicate' || isElsewhere) {
    const copy = duplicateWorldBundleWithMap(bundle)
    copy.bundle.world.name = createUniqueCopyName(name, worlds.listWorlds())
    return { ...copy, mode: 'duplicate', workspaceId }
  }
  const existing = readWorldWithHistory(core, id)
  const merged = existing && resolved === 'merge' && settleMergedImages(mergeWorldBundles(existing, bundle), existing, bundle)
  const replacing = merged || (existing ? withWorkOfBoth(bundle, existing, bundle) : bundle)
  const arriving = existing ? withReplacedTexts(replacing, existing) : replacing
  const world = { ...arriving.world, name: createUniqueNumberedEntityName(arriving.world.name, worlds.listWorlds(), id) }
  const present = new Set(listAssetIds(arriving))
  const removedAssetCount = existing ? listAssetIds(existing).filter((assetId) => !present.has(assetId)).length : 0
  return { bundle: { ...arriving, world }, mode: resolved, workspaceId, replacements: new Map(), removedAssetCount }
}

const listAssetIds = ({ characters, scenes, props }: ArrivingWorldBundle) => [...characters, ...scenes, ...props].map(({ id }) => id)

/** What is about to be replaced: texts and pictures join the histories first. */
export function readWorldWithHistory({ repositories: { worlds } }: StoreCore, worldId: string) {
  const world = worlds.getWorld(worldId)
  if (!world) return null
  for (const kind of WORLD_ASSET_KINDS) for (const asset of world[`${kind}s`]) worlds.keepAssetInHistory(kind, asset, '')
  return worlds.getWorld(worldId)
}
