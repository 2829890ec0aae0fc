/*
 * Wraps the store's changes to world assets, drafts and generation states in mutations that bring
 * the query cache in line afterwards. Where the store answers with the whole world, that bundle
 * goes straight into the cache; otherwise the world or the list of drafts is invalidated. Changes
 * that can give an asset a name also report a taken name through a shared toast.
 */
import { useMutation } from '@tanstack/react-query'
import type { ImageVersionSelection } from '#bridge/local-store/drafts'
import type { NewWorldAssetGenerationState } from '#bridge/local-store/worlds'
import type { NewCharacter, NewSceneOrProp, WorldAssetSelection } from '#schema/records/new-world-records'
import type { DraftAsset, DraftPromotionInput, NewDraftAsset } from '#schema/records/draft-asset'
import type { MaterializationInput } from '#schema/records/generated-world-asset'
import type { WorldAssetGenerationState } from '#schema/records/world'
import {
  activateStoredWorldAssetImageVersion,
  createStoredDraftAsset,
  materializeStoredGeneratedWorldAsset,
  promoteStoredDraftAsset,
  updateStoredDraftAsset,
} from './stored-draft-assets'
import {
  deleteStoredWorldAssets,
  removeStoredWorldAssetGenerationReference,
  undoStoredWorldAssetDeletion,
  updateStoredCharacter,
  updateStoredProp,
  updateStoredScene,
  upsertStoredWorldAssetGenerationState,
} from './stored-worlds'
import { useDuplicateNameToast } from './use-duplicate-name-toast'
import { invalidateDraftAssets, invalidateWorld, showWorldBundle } from './world-cache'
import { worldQueryKeys } from './world-query-keys'

/**
 * The world's id comes from the caller, since the patch names just the character. The toast
 * handler speaks up for taken names alone, and the error still reaches whoever awaits the
 * mutation, so other failures have to be handled there.
 */
export function useUpdateCharacterMutation(worldId: string) {
  return useMutation({
    mutationFn: ({ characterId, patch }: { characterId: string; patch: Partial<NewCharacter> }) =>
      updateStoredCharacter(characterId, patch),
    // Handing back the result matters: if it is a promise, TanStack Query waits for it before the
    // mutation counts as settled.
    onSuccess: (_character, _input, _result, { client }) => invalidateWorld(client, worldId),
    onError: useDuplicateNameToast(),
  })
}

export function useUpdateSceneMutation(worldId: string) {
  return useMutation({
    mutationFn: ({ sceneId, patch }: { sceneId: string; patch: Partial<NewSceneOrProp> }) => updateStoredScene(sceneId, patch),
    onSuccess: (_scene, _input, _result, { client }) => invalidateWorld(client, worldId),
    onError: useDuplicateNameToast(),
  })
}

export function useUpdatePropMutation(worldId: string) {
  return useMutation({
    mutationFn: ({ propId, patch }: { propId: string; patch: Partial<NewSceneOrProp> }) => updateStoredProp(propId, patch),
    onSuccess: (_prop, _input, _result, { client }) => invalidateWorld(client, worldId),
    onError: useDuplicateNameToast(),
  })
}

export function useDeleteWorldAssetsMutation() {
  return useMutation({
    mutationFn: (deletion: { worldId: string; assets: WorldAssetSelection[] }) => deleteStoredWorldAssets(deletion),
    // Takes the world's id from the store's answer, so the hook needs no id of its own.
    onSuccess: ({ worldId }, _deletion, _result, { client }) => invalidateWorld(client, worldId),
  })
}

/**
 * The token is the only input, so the world to show has to come from the answer.
 */
export function useUndoWorldAssetDeletionMutation() {
  return useMutation({
    mutationFn: (undoToken: string) => undoStoredWorldAssetDeletion(undoToken),
    onSuccess: (bundle, _undoToken, _result, { client }) => showWorldBundle(client, bundle),
  })
}

export function useRemoveWorldAssetGenerationReferenceMutation(worldId: string) {
  return useMutation({
    mutationFn: ({ kind, entityId }: WorldAssetSelection) => removeStoredWorldAssetGenerationReference(kind, entityId),
    // Nothing of the answer is used, which is why the world is invalidated by the id given to the
    // hook.
    onSuccess: (_nothing, _asset, _result, { client }) => invalidateWorld(client, worldId),
  })
}

export function usePromoteDraftAssetMutation() {
  return useMutation({
    mutationFn: (promotion: DraftPromotionInput) => promoteStoredDraftAsset(promotion),
    // A promotion touches two caches: the world gains from the draft, and the draft itself changes
    // in the lists that show it. The first gets its new content directly, the second is
    // invalidated.
    onSuccess: ({ world }, _promotion, _result, { client }) => {
      showWorldBundle(client, world)
      invalidateDraftAssets(client)
    },
    onError: useDuplicateNameToast(),
  })
}

export function useMaterializeGeneratedWorldAssetMutation() {
  return useMutation({
    mutationFn: (asset: MaterializationInput) => materializeStoredGeneratedWorldAsset(asset),
    // The answer already contains the changed world, so it is shown without another read.
    onSuccess: ({ world }, _asset, _result, { client }) => showWorldBundle(client, world),
    onError: useDuplicateNameToast(),
  })
}

/**
 * Has no name handler, because choosing an earlier image gives no name.
 */
export function useActivateWorldAssetImageVersionMutation() {
  return useMutation({
    mutationFn: (selection: ImageVersionSelection) => activateStoredWorldAssetImageVersion(selection),
    onSuccess: ({ world }, _selection, _result, { client }) => showWorldBundle(client, world),
  })
}

export function useCreateDraftAssetMutation() {
  return useMutation({
    mutationFn: (draft: NewDraftAsset) => createStoredDraftAsset(draft),
    onSuccess: (_draft, _input, _result, { client }) => invalidateDraftAssets(client),
  })
}

export function useUpdateDraftAssetMutation() {
  return useMutation({
    // The patch is limited to the label and the status; other fields of a draft can't be changed
    // this way.
    mutationFn: ({ draftAssetId, patch }: { draftAssetId: string; patch: Partial<Pick<DraftAsset, 'label' | 'status'>> }) =>
      updateStoredDraftAsset(draftAssetId, patch),
    onSuccess: (_draft, _input, _result, { client }) => invalidateDraftAssets(client),
  })
}

/** The data is the state that is stored afterwards, which may be an earlier one. */
export function useUpsertWorldAssetGenerationStateMutation(worldId: string | null | undefined) {
  return useMutation({
    mutationFn: (state: NewWorldAssetGenerationState) => upsertStoredWorldAssetGenerationState(state),
    // Works with the stored state and not the one sent, because the store may have kept another.
    // Caching the input could show a state that the store doesn't hold.
    onSuccess: (stored, _state, _result, { client }) => {
      // Type and id are compared together, so a character and a scene with the same id remain
      // separate entries.
      const isOther = (state: WorldAssetGenerationState) => state.entityType !== stored.entityType || state.entityId !== stored.entityId
      // Replaces the asset's entry and moves it to the front: with states for a quay and a ship, a
      // new one for the ship gives ship, quay. If no list is cached yet, it starts with this
      // single entry.
      client.setQueryData<WorldAssetGenerationState[]>(worldQueryKeys.generationStates(stored.worldId), (states = []) => [
        stored,
        ...states.filter(isOther),
      ])
      // The state may belong to another world than the one the hook was called for. The list of
      // the hook's world is then invalidated too, without waiting for it.
      if (worldId && worldId !== stored.worldId) {
        void client.invalidateQueries({ queryKey: worldQueryKeys.generationStates(worldId) })
      }
    },
  })
}
