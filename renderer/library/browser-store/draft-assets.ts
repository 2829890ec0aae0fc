import { createId } from '#schema/canvas/create-id'
import { setFields } from '#schema/production/set-fields'
import type { DraftAsset } from '#schema/records/draft-asset'
import type { ContentStore } from '../local-store'
import { latestFirst, now } from './timestamps'
import { type BrowserWorldState, changeWorldState, readBrowserWorldState } from './world-state'

const NOT_PROMOTED = { promotedWorldId: null, promotedEntityId: null, promotedAssetId: null, promotedAt: null }

export const draftAssets = {
  async createDraftAsset(input) {
    const { targetKind, blobHash, label, prompt, mimeType, sizeBytes } = input
    const { projectId = null, worldId = null, sourceNodeId = null, generationSource } = input
    return changeWorldState((state) => {
      const updatedAt = now()
      const [known, ...others] = findOpenDrafts(state, { projectId, worldId, sourceNodeId }).sort(latestFirst)
      for (const other of others) Object.assign(other, { status: 'dismissed', updatedAt })
      if (known) {
        const given = setFields({ label, prompt, mimeType, sizeBytes, generationSource: generationSource ?? undefined })
        return Object.assign(known, { targetKind, blobHash, ...given, updatedAt })
      }
      const draft: DraftAsset = {
        id: createId('draft_asset'),
        projectId,
        worldId,
        targetKind,
        label: label ?? null,
        prompt: prompt ?? null,
        blobHash,
        mimeType: mimeType ?? null,
        sizeBytes: sizeBytes ?? null,
        sourceNodeId,
        generationSource: generationSource ?? {},
        status: 'draft',
        ...NOT_PROMOTED,
        createdAt: updatedAt,
        updatedAt,
      }
      state.draftAssets.unshift(draft)
      return draft
    })
  },

  async listDraftAssets(filter) {
    const { status = 'draft', projectId, worldId } = filter ?? {}
    return readBrowserWorldState()
      .draftAssets.filter(
        (draft) =>
          draft.status === status &&
          (projectId === undefined || draft.projectId === projectId) &&
          (worldId === undefined || draft.worldId === worldId),
      )
      .sort(latestFirst)
  },

  async updateDraftAsset(draftAssetId, { label, status }) {
    return changeWorldState((state) => {
      const draft = requireDraft(state, draftAssetId)
      if (label !== undefined) draft.label = label
      // What was promoted can't be dismissed.
      if (status && (status !== 'dismissed' || draft.status === 'draft')) draft.status = status
      draft.updatedAt = now()
      return draft
    })
  },

  async adoptProjectDraftAssets({ projectId, worldId, sourceNodeIds, targetKinds }) {
    return changeWorldState((state) => {
      const adopted = state.draftAssets.filter(
        (draft) =>
          draft.projectId === projectId &&
          draft.worldId === null &&
          draft.status === 'draft' &&
          (!targetKinds || targetKinds.includes(draft.targetKind)) &&
          (!sourceNodeIds || (draft.sourceNodeId !== null && sourceNodeIds.includes(draft.sourceNodeId))) &&
          findOpenDrafts(state, { projectId, worldId, sourceNodeId: draft.sourceNodeId }).length === 0,
      )
      for (const draft of adopted) Object.assign(draft, { worldId, updatedAt: now() })
      return adopted
    })
  },
} satisfies Partial<ContentStore>

export function requireDraft({ draftAssets: drafts }: BrowserWorldState, draftAssetId: string): DraftAsset {
  const draft = drafts.find(({ id }) => id === draftAssetId)
  if (!draft) throw new Error(`Draft asset ${draftAssetId} was not found.`)
  return draft
}

/** A canvas node has at most one for the same project and world. */
function findOpenDrafts(
  { draftAssets: drafts }: BrowserWorldState,
  { projectId, worldId, sourceNodeId }: Pick<DraftAsset, 'projectId' | 'worldId' | 'sourceNodeId'>,
): DraftAsset[] {
  if (sourceNodeId === null) return []
  return drafts.filter(
    (draft) =>
      draft.status === 'draft' && draft.sourceNodeId === sourceNodeId && draft.projectId === projectId && draft.worldId === worldId,
  )
}
