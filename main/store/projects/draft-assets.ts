/*
 * Keeps images as rows of world_draft_assets until they are dismissed or promoted. Drafts are read
 * through selectVisibleDrafts, which hides what lies outside the workspaces of the active account,
 * so an update of a hidden draft fails as if it did not exist. Changes run inside the core's
 * write, which saves the row, announces the change and queues a sync. Creating and restoring also
 * bind the image to a workspace, and that binding is what later makes a draft without project and
 * world visible.
 */
import type { DraftAdoption, DraftAsset, DraftFilter, DraftStatus, NewDraftAsset } from '#schema/records/draft-asset'
import { newEntityId } from '../../db'
import { saveDraft, selectVisibleDrafts } from './draft-rows'
import type { Projects } from './projects'
import type { StoreCore } from '../store-core'

/**
 * What a restore needs from the file side: recording where the content of a hash lies.
 */
interface AssetFiles {
  registerAssetFilePath(blobHash: string, filePath: string): void
}

/**
 * Shared by new and restored drafts. A restored one is open again, so it must not keep pointing at
 * something it was once promoted to.
 */
const NOT_PROMOTED = { promotedWorldId: null, promotedEntityId: null, promotedAssetId: null, promotedAt: null }

/** Images that may become part of a world. */
export class DraftAssets {
  readonly #core: StoreCore
  /**
   * Checks that a project and a world belong to one workspace.
   */
  readonly #projects: Projects
  readonly #files: AssetFiles

  constructor(core: StoreCore, projects: Projects, files: AssetFiles) {
    this.#core = core
    this.#projects = projects
    this.#files = files
  }

  /** A canvas node has one open draft for the same project and world: its next image takes the place of the last one. */
  createDraftAsset(input: NewDraftAsset): DraftAsset {
    // Absent owners become null here, which the SQL operator IS can match against empty columns.
    const { projectId = null, worldId = null, sourceNodeId = null, targetKind, blobHash } = input
    // What a node has generated is kept even while the workspace folder takes no other changes.
    const guard = sourceNodeId === null ? 'content' : 'media'
    return this.#core.write(() => {
      // Content and owners are checked before anything is saved. The content comes first, so its
      // error wins when both would fail.
      this.#core.blobReferences.requireAccessibleBlob(blobHash)
      this.#requireOwners(projectId, worldId)
      // An image without a node has nothing to replace and becomes a draft of its own.
      const known = sourceNodeId === null ? undefined : this.#findOpenDraft(projectId, worldId, sourceNodeId)
      const now = new Date().toISOString()
      // Later spreads win. A known draft keeps its id, creation time and owners, the given fields
      // go over it, and kind, image and time of change are replaced each time. For a known label
      // 'Lin' and mimeType 'image/png', an input with label null and no mimeType gives null and
      // 'image/png'.
      const draft: DraftAsset = {
        ...(known ?? { ...createDraft(now), projectId, worldId, sourceNodeId }),
        ...givenFields(input),
        targetKind,
        blobHash,
        updatedAt: now,
      }
      this.#change(draft)
      // Needed for a replaced image too, as its hash is new. A draft with neither project nor
      // world can be seen only through this reference.
      this.bindDraftBlob(draft)
      return draft
    }, guard)
  }

  /**
   * Without a status only open drafts are listed. An absent project or world does not filter,
   * while null asks for drafts that have none.
   */
  listDraftAssets({ status = 'draft', projectId, worldId }: DraftFilter = {}): DraftAsset[] {
    const ofProject = projectId === undefined ? '' : 'AND project_id IS @projectId'
    const ofWorld = worldId === undefined ? '' : 'AND world_id IS @worldId'
    return selectVisibleDrafts(this.#core, `AND status = @status ${ofProject} ${ofWorld}`, { status, projectId, worldId })
  }

  /**
   * Finds drafts of any status, so callers that need an open one must check that themselves.
   */
  requireDraftAsset(draftAssetId: string): DraftAsset {
    const [draft] = selectVisibleDrafts(this.#core, 'AND id = @draftAssetId', { draftAssetId })
    if (!draft) throw new Error(`Draft asset ${draftAssetId} was not found.`)
    return draft
  }

  /** Null clears the label. What was promoted stays so. */
  updateDraftAsset(draftAssetId: string, patch: { label?: string | null; status?: DraftStatus }): DraftAsset {
    return this.#core.write(() => {
      const draft = this.requireDraftAsset(draftAssetId)
      // The status cannot enter or leave 'promoted' here, because the promoted ids and time must
      // change along with it. A dismissed draft patched to 'draft' opens again, an open one
      // patched to 'promoted' stays open, and a promoted one patched to 'dismissed' stays
      // promoted.
      return this.#change({
        ...draft,
        label: patch.label === undefined ? draft.label : patch.label,
        status: draft.status === 'promoted' || patch.status === 'promoted' ? draft.status : (patch.status ?? draft.status),
        updatedAt: new Date().toISOString(),
      })
    })
  }

  /** Shows drafts of the project in its world too. */
  adoptProjectDraftAssets({ projectId, worldId, sourceNodeIds, targetKinds }: DraftAdoption): DraftAsset[] {
    // One statement moves all matching drafts and returns the ids that it changed; a row that
    // would clash is skipped without failing the others. An absent filter is passed as null, which
    // switches its condition off, while an empty list becomes '[]' and matches no row.
    return this.#core.write(() => {
      this.#projects.requireProjectWorldWorkspace(projectId, worldId)
      // A draft whose node has an open one in the world already is left out.
      const adoptedIds = this.#core.db
        .prepare<[object], string>(
          `UPDATE OR IGNORE world_draft_assets SET world_id = @worldId, updated_at = @now
          WHERE project_id = @projectId AND world_id IS NULL AND status = 'draft' AND deleted_at IS NULL
            AND (@sourceNodeIds IS NULL OR source_node_id IN (SELECT value FROM json_each(@sourceNodeIds)))
            AND (@targetKinds IS NULL OR target_kind IN (SELECT value FROM json_each(@targetKinds)))
          RETURNING id`,
        )
        .pluck()
        .all({
          projectId,
          worldId,
          sourceNodeIds: sourceNodeIds ? JSON.stringify(sourceNodeIds) : null,
          targetKinds: targetKinds ? JSON.stringify(targetKinds) : null,
          now: new Date().toISOString(),
        })
      // Nothing moved, so there is nothing to sync or announce.
      if (adoptedIds.length === 0) return []
      this.#core.enqueueProjectSync(projectId)
      this.#core.emitChange('draft_assets', { projectId, worldId })
      // The update returned ids only. The list gives full records, but also drafts that were in
      // the world before, which the filter removes.
      return this.listDraftAssets({ projectId, worldId }).filter(({ id }) => adoptedIds.includes(id))
    })
  }

  /** The label is the name of the restored file, which the caller has found to hold the draft's image. */
  restoreWorldDraftFromRecycleBin(kept: DraftAsset, filePath: string, label: string): DraftAsset {
    const { id, worldId, blobHash, mimeType, sizeBytes, generationSource } = kept
    if (!worldId) throw new Error('A World draft requires its original World.')
    return this.#core.write(() => {
      const { worlds, projects } = this.#core.repositories
      const world = worlds.getWorldRecord(worldId)
      if (!world) throw new Error('Restore the original World first.')
      // Comes before the blob, the file path and the row are written, so a refusal changes none of
      // them.
      this.#requireFreeIdentity(id, worldId)
      // The blob's record may be gone by now, so it is ensured before the path and the reference
      // that build on it.
      worlds.ensureAssetBlob({ blobHash, mimeType, sizeBytes, generationSource })
      this.#files.registerAssetFilePath(blobHash, filePath)
      const project = kept.projectId ? projects.get(kept.projectId) : null
      // A missing project gives undefined, which does not equal the world's workspace, so it is
      // dropped just like one that has moved to another workspace.
      const projectId = project?.workspaceId === world.workspaceId ? project.id : null
      const draft: DraftAsset = { ...kept, ...NOT_PROMOTED, projectId, label, status: 'draft', updatedAt: new Date().toISOString() }
      // Saved directly and not through #change, which would queue the project for sync where there
      // is one. A restore queues and announces the world. Saving also clears the deletion mark of
      // a row that is still there.
      saveDraft(this.#core, draft)
      this.bindDraftBlob(draft)
      this.#core.emitChange('draft_assets', { worldId, entityId: id })
      this.#core.enqueueWorldSync(worldId)
      return draft
    })
  }

  /** In the workspace of the draft's project, else of its world. */
  bindDraftBlob({ id, projectId, worldId, blobHash, createdAt }: DraftAsset): void {
    const { repositories, blobReferences } = this.#core
    // Three outcomes: a record, null for a world that is gone, and undefined for a draft without
    // owners. Null is an error, while undefined falls back to the workspace where new things are
    // created. A missing project already throws in requireProject.
    const owner = projectId ? this.#core.requireProject(projectId) : worldId ? repositories.worlds.getWorldRecord(worldId) : undefined
    if (owner === null) throw new Error(`Draft asset ${id} workspace could not be resolved.`)
    // The reference carries the draft's id, by which the visibility query looks it up.
    blobReferences.bindBlobToWorkspace(blobHash, owner?.workspaceId ?? this.#core.creationWorkspace().id, 'draft_asset', id, createdAt)
  }

  /**
   * The common end of creating and updating. A draft with both owners queues only its project for
   * sync, yet the announcement names both.
   */
  #change(draft: DraftAsset): DraftAsset {
    const { id: entityId, projectId, worldId } = draft
    saveDraft(this.#core, draft)
    if (projectId) this.#core.enqueueProjectSync(projectId)
    else if (worldId) this.#core.enqueueWorldSync(worldId)
    this.#core.emitChange('draft_assets', { ...(projectId && { projectId }), ...(worldId && { worldId }), entityId })
    return draft
  }

  /**
   * With both owners their workspaces must match, with one it must be accessible, and with none
   * there is nothing to check.
   */
  #requireOwners(projectId: string | null, worldId: string | null): void {
    if (projectId && worldId) this.#projects.requireProjectWorldWorkspace(projectId, worldId)
    else if (projectId) this.#core.requireProject(projectId)
    else if (worldId) this.#core.repositories.worlds.requireWorld(worldId)
  }

  /**
   * Dismissed and promoted drafts do not count, so the next image after a dismissal starts a new
   * draft. IS lets a null project or world match an empty column, which = would not.
   */
  #findOpenDraft(projectId: string | null, worldId: string | null, sourceNodeId: string): DraftAsset | undefined {
    const condition = `AND status = 'draft' AND source_node_id = @sourceNodeId AND project_id IS @projectId AND world_id IS @worldId`
    return selectVisibleDrafts(this.#core, condition, { projectId, worldId, sourceNodeId })[0]
  }

  /**
   * An id is free if it has no row, or a dismissed one of the same world. The table is read
   * without the visibility filter, so rows that are hidden or marked deleted count too.
   */
  #requireFreeIdentity(draftAssetId: string, worldId: string): void {
    const isTaken = this.#core.db
      .prepare(`SELECT 1 FROM world_draft_assets WHERE id = ? AND (world_id IS NOT ? OR status <> 'dismissed')`)
      .get(draftAssetId, worldId)
    if (isTaken) throw new Error('A different or active draft already owns this identity.')
  }
}

/**
 * The starting point for an image that replaces nothing. The caller lays the given fields over
 * these nulls.
 */
function createDraft(createdAt: string) {
  const facts = { label: null, prompt: null, mimeType: null, sizeBytes: null, generationSource: {} }
  return { id: newEntityId('draft_asset'), ...facts, ...NOT_PROMOTED, status: 'draft' as const, createdAt }
}

/** In the next image of a node, an absent field stays as it was and null clears it. */
function givenFields({ label, prompt, mimeType, sizeBytes, generationSource }: NewDraftAsset): Partial<DraftAsset> {
  // Spreading false adds no key, so an absent field cannot overwrite the known one with undefined.
  // A null generationSource becomes an empty object, since that field holds an object even when
  // cleared.
  return {
    ...(label !== undefined && { label }),
    ...(prompt !== undefined && { prompt }),
    ...(mimeType !== undefined && { mimeType }),
    ...(sizeBytes !== undefined && { sizeBytes }),
    ...(generationSource !== undefined && { generationSource: generationSource ?? {} }),
  }
}
