import { WORLD_ASSET_KINDS, type WorldAssetKind } from '#schema/records/world'
import { readWorldBundle, type WrittenWorldBundle } from '#schema/worlds/read-world-bundle'
import { cleanEntityName, isNamedAsCopy, isNamedAsVersion, type WorldAsset } from '../formats'
import type { ListedFile } from '../mirror/indexed-files'
import type { FolderContext } from '../service/folder-context'
import { imageTitle } from './world-images'

type ImageFile = ListedFile & Pick<WorldAsset, 'kind'>

/** An asset as a recent version of its World had it. */
interface Pictured extends Pick<WorldAsset, 'entityId'> {
  kind: WorldAssetKind
  title: string
  /** All that it has had by then. */
  blobHashes: Set<string>
}

/** What the assets of a World that several computers use have shown, and how they were called, as far as its last versions tell. */
export class SharedPictures {
  readonly #assets: Pictured[]

  constructor({ store, keptDocuments }: FolderContext, worldId: string) {
    const stored = store.worlds.getWorld(worldId)
    const former = (keptDocuments.get(worldId) ?? []).flatMap(({ document }) => readWorldBundle(document) ?? [])
    this.#assets = [...(stored ? [stored] : []), ...former].flatMap(listPictured)
  }

  hasShown(entityId: string, blobHash: string): boolean {
    return this.#assets.some((asset) => asset.entityId === entityId && asset.blobHashes.has(blobHash))
  }

  /** Whether the file is what a cloud drive or the studio has put aside when two computers gave an asset pictures. `present` has the files of assets. */
  isPutAside({ kind, relativePath }: ImageFile, blobHash: string, present: readonly WorldAsset[]): boolean {
    const title = cleanEntityName(relativePath)
    const isVersion = !present.some((entry) => entry.blobHash === blobHash)
    return this.#assets.some(
      (asset) =>
        asset.kind === kind &&
        asset.blobHashes.has(blobHash) &&
        (isNamedAsCopy(title, asset.title) || (isVersion && isNamedAsVersion(title, asset.title))),
    )
  }
}

export function listPictured(bundle: WrittenWorldBundle): Pictured[] {
  return WORLD_ASSET_KINDS.flatMap((kind) =>
    bundle[`${kind}s`].map((asset) => {
      const attached = bundle[`${kind}Assets`].filter(({ parentId }) => parentId === asset.id)
      const recorded = bundle.assetImageVersions.filter(({ entityId }) => entityId === asset.id)
      const sheet = 'primarySheetBlobHash' in asset && asset.primarySheetBlobHash ? [asset.primarySheetBlobHash] : []
      const blobHashes = new Set([...sheet, ...[...attached, ...recorded].map(({ blobHash }) => blobHash)])
      return { kind, entityId: asset.id, title: imageTitle({ kind, name: asset.name }), blobHashes }
    }),
  )
}
