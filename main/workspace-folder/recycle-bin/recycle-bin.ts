/*
 * Gives the interface one object for everything it does with the recycle bin, and leaves the work
 * itself to the functions of the neighbouring modules. Whatever changes the bin passes through
 * mutateWorkspace, so that it waits for the folder's turn, while listing and revealing do without
 * it. The one state kept here is the map of undo tokens, which deleteWorldAssets fills and
 * undoWorldAssetDeletion uses up.
 */
import type { ReplacedWorkKeeping } from '#bridge/local-store/projects'
import type { RecycleBinBatchResult, RecycleBinItem, WorkspaceRevealTarget } from '#bridge/local-store/workspace-folder'
import type { WorldAssetDeletionResult } from '#bridge/local-store/worlds'
import type { WorldStyleProfile } from '#schema/production/styles/world-style'
import type { DraftAsset } from '#schema/records/draft-asset'
import type { WorldBundle } from '#schema/records/world'
import { archiveEntity } from './entity-deletion'
import type { RecycleBinHost } from './recycle-bin-host'
import { keepReplacedWork } from './replaced-work'
import { findRecycleBinPayload, findWorkspacePath, requireOpenableRoot } from './reveal'
import { withoutRepeatedThings } from './same-things'
import { describeTrash, resolveRecycleBinItems } from './trash-listing'
import { removeTrashItems } from './trash-removal'
import { restoreTrashItems } from './trash-restore'
import { archiveWorldAssets, type DraftPatch, keepRemovedStyle, updateDraftAsset, type WorldAssetDeletion } from './world-asset-deletion'

export interface RecycleBinDeps extends RecycleBinHost {
  platform: Record<'trashItem' | 'showItemInFolder' | 'openPath', (path: string) => Promise<void>>
  /** Also of a folder that is not ready. */
  getRootPath(): string | null
  /** Runs the work when it is the folder's turn, provided that the folder takes changes. */
  mutateWorkspace<Result>(work: () => Promise<Result>): Promise<Result>
  /** Waits for the items of nodes that were deleted a moment ago. */
  settleDeletions(): Promise<void>
  /** Tells the interface to read the recycle bin again. */
  announceChange(): void
}

/** What the interface may ask of the recycle bin. */
export class RecycleBin {
  readonly #deps: RecycleBinDeps
  /** By undo token. They last until the program ends; the items stay restorable afterwards. */
  readonly #undoable = new Map<string, { worldId: string; itemIds: string[] }>()

  constructor(deps: RecycleBinDeps) {
    this.#deps = deps
  }

  moveProjectToRecycleBin(projectId: string): Promise<RecycleBinItem> {
    return this.#deps.mutateWorkspace(() => archiveEntity(this.#deps, 'project', projectId))
  }

  moveWorldToRecycleBin(worldId: string): Promise<RecycleBinItem> {
    return this.#deps.mutateWorkspace(() => archiveEntity(this.#deps, 'world', worldId))
  }

  async deleteWorldAssets(deletion: WorldAssetDeletion): Promise<WorldAssetDeletionResult> {
    const { result, itemIds } = await this.#deps.mutateWorkspace(() => archiveWorldAssets(this.#deps, deletion))
    // Noted after the deletion has succeeded, so no token exists for one that was refused. The
    // itemIds stay on this side; the caller gets the token within the result.
    this.#undoable.set(result.undoToken, { worldId: result.worldId, itemIds })
    return result
  }

  async undoWorldAssetDeletion(undoToken: string): Promise<WorldBundle> {
    const undo = this.#undoable.get(undoToken)
    if (!undo) throw new Error('This World asset deletion can no longer be undone.')
    // The kind is limited to assets here, unlike in restoreRecycleBinItems, which passes no such
    // limit.
    const { failures } = await this.#deps.mutateWorkspace(() => restoreTrashItems(this.#deps, undo.itemIds, ['asset']))
    // Another attempt only concerns what has not come back.
    undo.itemIds = failures.map(({ id }) => id)
    // Thrown after the ids were narrowed and before the token is dropped, so the same token can be
    // tried again. If one of three items fails, the next attempt restores that one alone.
    if (failures.length > 0) throw new Error(failures.map(({ message }) => message).join('\n'))
    this.#undoable.delete(undoToken)
    const bundle = this.#deps.store.worlds.getWorld(undo.worldId)
    if (!bundle) throw new Error('World could not be restored.')
    return bundle
  }

  async keepReplacedWork(replaced: ReplacedWorkKeeping): Promise<string> {
    const { manifest } = await this.#deps.mutateWorkspace(() => keepReplacedWork(this.#deps, replaced))
    // Reached only if the work was kept; a rejected change announces nothing.
    this.#deps.announceChange()
    return manifest.id
  }

  async keepRemovedStyle(worldId: string, style: WorldStyleProfile): Promise<void> {
    await this.#deps.mutateWorkspace(() => keepRemovedStyle(this.#deps, worldId, style))
    this.#deps.announceChange()
  }

  updateDraftAsset(draftAssetId: string, patch: DraftPatch): Promise<DraftAsset> {
    return this.#deps.mutateWorkspace(() => updateDraftAsset(this.#deps, draftAssetId, patch))
  }

  async listRecycleBinItems(): Promise<RecycleBinItem[]> {
    // A node leaves the canvas before its item is finished. Without this wait, a list read right
    // after a deletion could lack it.
    await this.#deps.settleDeletions()
    // Repeated things are dropped before the items are described, so the interface sees each once.
    return describeTrash(this.#deps, withoutRepeatedThings(await resolveRecycleBinItems(this.#deps)))
  }

  restoreRecycleBinItems(itemIds: string[]): Promise<RecycleBinBatchResult> {
    return this.#deps.mutateWorkspace(() => restoreTrashItems(this.#deps, itemIds))
  }

  async removeRecycleBinItems(itemIds: string[], skipSystemTrash: boolean): Promise<RecycleBinBatchResult> {
    // Null stands for removal without the system's trash. Otherwise the call is wrapped in a
    // function, so that trashItem is still called on its platform object.
    const trashItem = skipSystemTrash ? null : (path: string) => this.#deps.platform.trashItem(path)
    const result = await this.#deps.mutateWorkspace(() => removeTrashItems(this.#deps, itemIds, trashItem))
    // Single items can fail without rejecting the call, so the interface is told to read again
    // after a partial removal too.
    this.#deps.announceChange()
    return result
  }

  async revealRecycleBinItem(itemId: string): Promise<void> {
    await this.#deps.platform.showItemInFolder(await findRecycleBinPayload(this.#deps, itemId))
  }

  async revealWorkspacePath(target: WorkspaceRevealTarget): Promise<void> {
    const { platform } = this.#deps
    // The path is handed over as a function that may return null, and requireOpenableRoot deals
    // with that. The root can thus be opened while the folder is not ready for changes.
    if (target.kind === 'root') await platform.openPath(await requireOpenableRoot(() => this.#deps.getRootPath()))
    else await platform.showItemInFolder(await findWorkspacePath(this.#deps, target))
  }
}
