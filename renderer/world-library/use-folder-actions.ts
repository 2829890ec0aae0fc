/*
 * Bundles the actions on a world's folder: uploading a draft, showing the world or an asset on
 * disk, and renaming assets and drafts. The renamings share one helper that checks the typed name
 * and reports a failure, and differ only in what they write. An asset's renaming also passes
 * through the edit wrapper, which can make it an undo step, while a draft's goes straight to its
 * mutation.
 */
import { trimEntityName } from '#schema/entity-names'
import type { DraftAsset } from '#schema/records/draft-asset'
import type { AssetCard } from '#interface-rules/world-assets/index'
import { localStore } from '../library/local-store'
import { useCreateDraftAssetMutation, useUpdateDraftAssetMutation } from '../library/worlds/world-asset-mutations'
import { useAssetEdits } from '../workbench/editing/use-world-edits'
import { selectWorldAssetImage } from './select-world-asset-image'
import { useAssetUpdate } from './use-asset-update'
import { useFailureToast } from './use-failure-toast'
import { useSingleRun } from './use-single-run'

export type FolderActions = ReturnType<typeof useFolderActions>
export type RenameDraft = (draft: DraftAsset, name: string) => Promise<unknown>

/** The small things that can be done to what a world holds. Each tells of its failure; a renaming rejects as well. */
export function useFolderActions(worldId: string, onRenameDraftSourceNode: RenameDraft | undefined) {
  const tellFailure = useFailureToast()
  const draftUpload = useSingleRun()
  const draftCreation = useCreateDraftAssetMutation()
  const draftUpdate = useUpdateDraftAssetMutation()
  const updateAsset = useAssetUpdate(worldId)
  const editAsset = useAssetEdits(worldId)

  async function rename(current: string | null, typed: string, write: (name: string) => Promise<unknown>) {
    const name = trimEntityName(typed)
    try {
      // An empty or unchanged name writes nothing and still resolves. With a current name of null,
      // whatever is left after trimming gets written.
      if (name && name !== current) await write(name)
    } catch (error) {
      tellFailure(error)
      throw error
    }
  }

  async function uploadDraft() {
    const image = await selectWorldAssetImage()
    if (!image) return
    const { blobHash, mimeType, sizeBytes, fileName } = image
    // Cuts off the last extension only: "hero.final.png" becomes "hero.final", and a name without
    // a dot stays as it is.
    const label = fileName.replace(/\.[^.]*$/, '')
    const generationSource = { source: 'local_import', draftRoute: 'world_draft' }
    await draftCreation.mutateAsync({ worldId, targetKind: 'unclassified', label, blobHash, mimeType, sizeBytes, generationSource })
  }

  return {
    uploadingDraft: draftUpload.running,
    // The lock is held from before the file is chosen until the draft is stored, so a second call
    // while the picker is open does nothing.
    uploadWorldDraft: () => void draftUpload.run(uploadDraft).catch(tellFailure),
    revealWorld: (asset?: AssetCard) =>
      void localStore()
        ?.revealLocalWorkspacePath(asset ? { kind: 'asset', entityId: asset.id, parentId: worldId } : { kind: 'world', entityId: worldId })
        .catch(tellFailure),
    renameAsset: (asset: AssetCard, typed: string) =>
      rename(asset.name, typed, (name) => editAsset(asset, () => updateAsset(asset, { name }))),
    renameDraft: (draft: DraftAsset, typed: string) =>
      rename(draft.label, typed, async (label) => {
        // The draft goes first: if its new name is refused, the canvas node keeps the old one.
        await draftUpdate.mutateAsync({ draftAssetId: draft.id, patch: { label } })
        await onRenameDraftSourceNode?.(draft, label)
      }),
  }
}
