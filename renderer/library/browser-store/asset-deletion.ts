/*
 * Deletes assets of a world in the browser store, undoes the latest deletion, and finds where
 * assets are used in projects. A deleted asset stays in its bundle with the status "deleted",
 * while its image versions are taken out and kept in a record in memory. Undoing needs that record
 * and its token, and puts status and versions back. The record is replaced by each later deletion
 * that succeeds and cleared by a successful undo.
 */
import { createId } from '#schema/canvas/create-id'
import { auditWorldAssetReferences } from '#schema/production/asset-reference-audit'
import { toRecord } from '#schema/record-reading'
import { PROJECT_DOCUMENT_STORAGE_PREFIX } from '#schema/records/project'
import { dedupeWorldAssetSelections, type WorldAssetSelection } from '#schema/records/new-world-records'
import type { WorldAssetImageVersion } from '#schema/records/world'
import type { ContentStore } from '../local-store'
import { requireFreeAssetName } from './scenes-and-props'
import { StoredValue } from './stored-value'
import { now } from './timestamps'
import { assetsOf, changeWorld, findAsset, visibleBrowserBundle } from './world-state'

/**
 * Holds what a deletion overwrites or removes, as the stored world no longer has it.
 */
interface Deletion {
  undoToken: string
  worldId: string
  assets: { selection: WorldAssetSelection; previousStatus: string; imageVersions: WorldAssetImageVersion[] }[]
}

/** Only the latest one can be undone, and only as long as the page lives. */
let latestBrowserWorldAssetDeletion: Deletion | null = null

export const assetDeletion = {
  async inspectWorldAssetReferences(selections) {
    // Project documents lie in `localStorage` under a shared prefix, and the rest of the key is
    // the project's id: the prefix followed by "p1" gives "p1".
    const projects = Object.keys(localStorage)
      .filter((key) => key.startsWith(PROJECT_DOCUMENT_STORAGE_PREFIX))
      .map((key) => ({
        projectId: key.slice(PROJECT_DOCUMENT_STORAGE_PREFIX.length),
        document: new StoredValue(key, toRecord).get(),
      }))
    return auditWorldAssetReferences(selections, projects)
  },

  async deleteWorldAssets({ worldId, assets }) {
    // An asset listed twice must be handled once. A second pass would run after the first had
    // already changed its status and taken out its versions, and would record the wrong state for
    // the undo.
    const selections = dedupeWorldAssetSelections(assets)
    const deletedAt = now()
    const deleted = changeWorld(worldId, (bundle) => {
      if (selections.length === 0) throw new Error('At least one World asset must be selected for deletion.')
      return selections.map((selection) => {
        const { kind, entityId } = selection
        const asset = findAsset(bundle, kind, entityId)
        if (!asset) throw new Error(`World ${kind} ${entityId} was not found.`)
        const previousStatus = asset.status
        // Versions of all kinds share one list, so the kind is compared along with the id.
        const isOwn = (version: WorldAssetImageVersion) => version.entityKind === kind && version.entityId === entityId
        // Collected before the next line drops them from the bundle, or the undo would have
        // nothing to put back.
        const imageVersions = bundle.assetImageVersions.filter(isOwn)
        bundle.assetImageVersions = bundle.assetImageVersions.filter((version) => !isOwn(version))
        Object.assign(asset, { status: 'deleted', revision: asset.revision + 1, updatedAt: deletedAt })
        return { selection, previousStatus, imageVersions }
      })
    })
    const undoToken = createId('world_asset_delete')
    // Set only once the change has gone through, so a deletion that throws leaves the earlier one
    // open to undo.
    latestBrowserWorldAssetDeletion = { undoToken, worldId, assets: deleted }
    return { worldId, deletedAt, deletedAssets: selections, undoToken }
  },

  async undoWorldAssetDeletion(undoToken) {
    const latest = latestBrowserWorldAssetDeletion
    // Also refuses when there is no deletion at all, since `latest` is then null and its token
    // undefined.
    if (latest?.undoToken !== undoToken) throw new Error('This World asset deletion can no longer be undone.')
    const restored = changeWorld(latest.worldId, (bundle) => {
      for (const { selection, previousStatus, imageVersions } of latest.assets) {
        const { kind, entityId } = selection
        // The asset must still be marked as deleted. Restoring one that isn't would add its image
        // versions a second time.
        const asset = assetsOf(bundle, kind).find(({ id, status }) => id === entityId && status === 'deleted')
        if (!asset) throw new Error(`World ${kind} ${entityId} can no longer be restored.`)
        // Another asset may have taken the name since the deletion, so it is checked before this
        // one returns.
        requireFreeAssetName(bundle, asset.name)
        // The revision goes on rising and isn't set back: an asset deleted at revision 3 becomes
        // 4, and 5 once restored.
        Object.assign(asset, { status: previousStatus, revision: asset.revision + 1, updatedAt: now() })
        bundle.assetImageVersions.push(...imageVersions)
      }
      return bundle
    })
    // Cleared last, so the token works only once but outlives an undo that throws.
    latestBrowserWorldAssetDeletion = null
    return visibleBrowserBundle(restored)
  },
} satisfies Partial<ContentStore>
