/*
 * Exports a world as a JSON download and brings one in from a file the user picks. An import
 * validates the file first and then runs `addArrivingWorld` inside `changeWorldState`, so the
 * stored state changes only if the whole step succeeds. `addArrivingWorld` works on a state in
 * memory and leaves the storing to its caller, which lets the project import use it along with its
 * own writes.
 */
import type { PackageImportMode } from '#bridge/local-store/packages'
import { createUniqueCopyName, createUniqueNumberedEntityName } from '#schema/copy-names'
import { blobPackagePath, packageExportFileName } from '#schema/package-file-name'
import { toRecord } from '#schema/record-reading'
import type { WorldBundle, WorldRecord } from '#schema/records/world'
import { settleMergedImages, withWorkOfBoth } from '#schema/worlds/merged-images'
import { type IdMap, rewriteJsonValue } from '#schema/worlds/reference-rewriting'
import { collectBundleBlobHashes } from '#schema/worlds/world-bundle-contents'
import { duplicateWorldBundleWithMap, mergeWorldBundles } from '#schema/worlds/world-bundle-copy'
import type { ContentStore } from '../local-store'
import { downloadBrowserJson, pickBrowserJson } from './json-files'
import { readWorldBundle } from '#schema/worlds/read-world-bundle'
import { now } from './timestamps'
import { type BrowserWorldState, changeWorldState, readBrowserWorldState, requireBrowserBundle } from './world-state'

/** Packages of the browser are JSON files without media, which the store doesn't read. */
export const worldPackages = {
  async exportWorldPackage(worldId) {
    const bundle = requireBrowserBundle(readBrowserWorldState(), worldId)
    const missingBlobHashes = collectBundleBlobHashes(bundle)
    const filePath = packageExportFileName(bundle.world.name, 'world')
    const manifest = { schemaVersion: 1, packageType: 'world', worldId, worldRevision: bundle.world.revision, createdAt: now() }
    downloadBrowserJson(filePath, { manifest: { ...manifest, blobs: listMissingBlobs(missingBlobHashes) }, bundle })
    return { worldId, filePath, includedBlobCount: 0, missingBlobHashes }
  },

  async importWorldPackage(options) {
    const file = await pickBrowserJson('world')
    // Undefined means that no file was picked, which is no error and changes nothing.
    if (file === undefined) return null
    const source = readWorldBundle(toRecord(file).bundle)
    if (!source) throw new Error('Invalid .world package.')
    const importMode = options?.mode ?? 'replace'
    const { bundle } = changeWorldState((state) => addArrivingWorld(state, source, importMode))
    return {
      worldId: bundle.world.id,
      worldName: bundle.world.name,
      importedBlobCount: 0,
      missingBlobHashes: collectBundleBlobHashes(bundle),
      importMode,
      sourceWorldId: source.world.id,
    }
  },
} satisfies Partial<ContentStore>

/** The ids are those that a duplicate has got. */
export function addArrivingWorld(
  state: BrowserWorldState,
  source: WorldBundle,
  mode: PackageImportMode,
): { bundle: WorldBundle; ids: IdMap } {
  // Taken before the list changes, so names are compared with the worlds that were there before
  // the arrival.
  const worlds = state.bundles.map(({ world }) => world)
  const stored = state.bundles.find(({ world }) => world.id === source.world.id)
  const settle = (existing: WorldBundle) =>
    mode === 'merge' ? settleMergedImages(mergeWorldBundles(existing, source), existing, source) : withWorkOfBoth(source, existing, source)
  // Merging and replacing differ only if a world with this id is stored; otherwise the source goes
  // in as it is. The id map has entries for a duplicate alone, as the other modes keep the ids.
  const arriving = mode === 'duplicate' ? duplicateWorld(source, worlds) : { bundle: stored ? settle(stored) : source, ids: new Map() }
  const { world } = arriving.bundle
  // A duplicate already has its copy name from `duplicateWorld`. For the others the world's own id
  // goes along, since the list may still hold the version that is being replaced.
  if (mode !== 'duplicate') world.name = createUniqueNumberedEntityName(world.name, worlds, world.id)
  // The arriving world goes first and any stored one with its id drops out. A duplicate has a new
  // id, so its original stays in the list.
  state.bundles = [arriving.bundle, ...state.bundles.filter((bundle) => bundle.world.id !== world.id)]
  return arriving
}

/** How a package without media lists them. */
export function listMissingBlobs(blobHashes: readonly string[]) {
  return blobHashes.map((hash) => ({ hash, packagePath: blobPackagePath(hash), included: false }))
}

/**
 * The map is returned along with the copy because things outside the bundle refer to the old ids,
 * too: the project import uses it to rewrite the canvas.
 */
function duplicateWorld(source: WorldBundle, worlds: readonly WorldRecord[]): { bundle: WorldBundle; ids: IdMap } {
  const { bundle, replacements: ids } = duplicateWorldBundleWithMap(source)
  bundle.world.name = createUniqueCopyName(source.world.name, worlds)
  return { bundle: rewriteJsonValue(bundle, ids), ids }
}
