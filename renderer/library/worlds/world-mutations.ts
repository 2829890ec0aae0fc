/*
 * Offers the changes to whole worlds as hooks: creating, updating, renaming, archiving, importing
 * and exporting. Each calls the store, and those that change worlds then adjust the query cache.
 * Creating and changing write the returned record into the cache, archiving takes worlds out of
 * it, and an import marks the list and the world stale because it returns no bundle. The three
 * hooks that can set a name share one handler for errors about duplicates.
 */
import { type QueryClient, useMutation, useIsMutating } from '@tanstack/react-query'
import type { PackageImportMode } from '#bridge/local-store/packages'
import type { NewWorld } from '#bridge/local-store/worlds'
import type { WorldPatch } from '#schema/records/new-world-records'
import type { WorldBundle, WorldRecord, WorldSummary } from '#schema/records/world'
import { projectQueryKeys } from '../projects/project-query-keys'
import { captureAnalyticsEvent } from '../analytics/analytics'
import { archiveStoredWorld, createStoredWorld, updateStoredWorld } from './stored-worlds'
import { useDuplicateNameToast } from './use-duplicate-name-toast'
import { hideWorlds, invalidateWorld, showWorldBundle, showWorldRecord } from './world-cache'
import { exportStoredWorldPackage, importStoredWorldFromLink, importStoredWorldPackage } from './world-packages'
import { worldQueryKeys } from './world-query-keys'

/**
 * A newly created world has no assets, so its bundle can be put together from this and the
 * returned record without reading the store.
 */
const NO_ASSETS = {
  characters: [],
  characterAssets: [],
  scenes: [],
  sceneAssets: [],
  props: [],
  propAssets: [],
  sharedAssets: [],
  assetImageVersions: [],
}

export function useCreateWorldMutation() {
  return useMutation({
    mutationFn: (world: NewWorld) => createStoredWorld(world),
    onSuccess: (world, _input, _result, { client }) => showWorldBundle(client, { world, ...NO_ASSETS }),
    onError: useDuplicateNameToast(),
  })
}

export function useUpdateWorldMutation(worldId: string) {
  return useMutation({
    mutationFn: (patch: WorldPatch) => updateStoredWorld(worldId, patch),
    onSuccess: (world, _patch, _result, { client }) => showChangedWorld(client, world),
    onError: useDuplicateNameToast(),
  })
}

export function useRenameWorldMutation() {
  return useMutation({
    mutationFn: ({ world, name }: { world: Pick<WorldSummary, 'id'>; name: string }) => updateStoredWorld(world.id, { name }),
    onSuccess: (world, _input, _result, { client }) => showChangedWorld(client, world),
    onError: useDuplicateNameToast(),
  })
}

export function useArchiveWorldMutation() {
  return useMutation({
    mutationFn: (worldId: string) => archiveStoredWorld(worldId),
    onSuccess: (_nothing, worldId, _result, { client }) => hideWorlds(client, [worldId]),
  })
}

/** Stops at the first world that can't be archived. */
export function useArchiveWorldsMutation() {
  return useMutation({
    mutationFn: async (worlds: readonly Pick<WorldSummary, 'id'>[]) => {
      // One after another, so that a failure keeps the later worlds from being tried. Those
      // archived before it stay archived.
      for (const { id } of worlds) await archiveStoredWorld(id)
      return worlds.map(({ id }) => id)
    },
    onSuccess: (worldIds, _worlds, _result, { client }) => hideWorlds(client, worldIds),
    // The error doesn't tell which worlds had already gone, so the list is read again instead of
    // being filtered.
    onError: (_error, _worlds, _result, { client }) => void client.invalidateQueries({ queryKey: worldQueryKeys.list }),
    // Projects may have lost their world, also when only some could be archived.
    onSettled: (_worldIds, _error, _worlds, _result, { client }) => void client.invalidateQueries({ queryKey: projectQueryKeys.state }),
  })
}

export function useImportWorldFromLinkMutation() {
  return useMutation({
    mutationFn: (url: string) => importStoredWorldFromLink(url),
    onSuccess: ({ worldId }, _url, _result, { client }) => {
      // The link import takes no mode and adds the world as a copy, hence the fixed value; a
      // package import reports its own.
      captureAnalyticsEvent('world package imported', { import_mode: 'duplicate' })
      readImportedWorld(client, worldId)
    },
  })
}

/** The data is null when the user has chosen no file. */
export function useImportWorldPackageMutation() {
  return useMutation({
    mutationFn: (options: { mode?: PackageImportMode }) => importStoredWorldPackage(options),
    onSuccess: (imported, _options, _result, { client }) => {
      // A cancelled import changed nothing, so it is neither counted nor followed by a new
      // reading.
      if (!imported) return
      captureAnalyticsEvent('world package imported', { import_mode: imported.importMode })
      readImportedWorld(client, imported.worldId)
    },
  })
}

export function useExportWorldPackageMutation() {
  return useMutation({ mutationKey: WORLD_EXPORT, mutationFn: (worldId: string) => exportStoredWorldPackage(worldId) })
}

/**
 * The key ties the export to the check below, which counts running mutations by it across the
 * whole query client. An export started without this key would go unnoticed.
 */
const WORLD_EXPORT = ['world-export']

/** No world may be changed or deleted while a package is being written, whoever asked for it. */
export const useIsExportingWorld = (): boolean => useIsMutating({ mutationKey: WORLD_EXPORT }) > 0

function showChangedWorld(cache: QueryClient, world: WorldRecord): void {
  showWorldRecord(cache, world)
  // Exchanges the record inside a cached bundle and keeps its assets. Without a bundle the updater
  // hands back null or undefined, so no incomplete one is made up.
  cache.setQueryData<WorldBundle | null>(worldQueryKeys.detail(world.id), (bundle) => bundle && { ...bundle, world })
}

function readImportedWorld(cache: QueryClient, worldId: string): void {
  // Both are needed: the list may lack the world, and a bundle cached under the same id may be out
  // of date.
  void cache.invalidateQueries({ queryKey: worldQueryKeys.list })
  invalidateWorld(cache, worldId)
}
