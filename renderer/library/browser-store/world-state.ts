/*
 * Holds the worlds and draft assets of the browser as one stored value and offers the ways to read
 * and change it. A change reads the state anew, lets a callback alter it in place and then writes
 * all of it back; `changeWorld` and `changeAsset` narrow this down to one world or one asset and
 * also renew the world's `updatedAt`. Deleted assets stay in the lists with that status, so code
 * that looks for present ones has to filter them out, as `findAsset` does.
 */
import { isRecord, toList } from '#schema/record-reading'
import type { DraftAsset } from '#schema/records/draft-asset'
import {
  type AssetAttachmentRecord,
  type CharacterRecord,
  type SceneRecord,
  WORLD_ASSET_KINDS,
  type WorldAssetImageVersion,
  type WorldAssetKind,
  type WorldBundle,
} from '#schema/records/world'
import { listNamedAfter } from '#schema/scripts/assets/character-forms'
import { StoredValue } from './stored-value'
import { now } from './timestamps'

export interface BrowserWorldState {
  /** With everything that they ever had: deleted assets only have that status. */
  bundles: WorldBundle[]
  draftAssets: DraftAsset[]
}

export type WorldAsset = CharacterRecord | SceneRecord

const ASSET_TITLES = { character: 'Character', scene: 'Scene', prop: 'Prop' }

/**
 * Exported so that the project import can write it in one group with its own keys.
 */
export const storedWorldState = new StoredValue('tovan-studio-worlds:v1', parseWorldState, 'tovan-tv-worlds:v1')

/** Each call reads it anew, so that what is answered may be changed. */
export function readBrowserWorldState(): BrowserWorldState {
  return storedWorldState.get() ?? { bundles: [], draftAssets: [] }
}

/** Stores what the change makes of the state. When it throws, everything stays as it was. */
export function changeWorldState<Result>(change: (state: BrowserWorldState) => Result): Result {
  const state = readBrowserWorldState()
  // The callback has to alter `state` itself, as its result is only handed back to the caller. It
  // must also finish synchronously: whatever it did after an await would come after the state was
  // stored.
  const result = change(state)
  storedWorldState.set(state)
  return result
}

export function changeWorld<Result>(worldId: string, change: (bundle: WorldBundle, state: BrowserWorldState) => Result): Result {
  return changeWorldState((state) => {
    const bundle = requireBrowserBundle(state, worldId)
    const result = change(bundle, state)
    // Set after the callback, so a change that throws stamps nothing.
    bundle.world.updatedAt = now()
    return result
  })
}

export function requireBrowserBundle({ bundles }: BrowserWorldState, worldId: string): WorldBundle {
  const bundle = bundles.find(({ world }) => world.id === worldId)
  if (!bundle) throw new Error(`World ${worldId} was not found.`)
  return bundle
}

/** For an asset that is told by its id alone. */
export function changeAsset<Result>(
  kind: WorldAssetKind,
  entityId: string,
  change: (asset: WorldAsset, bundle: WorldBundle) => Result,
): Result {
  return changeWorldState(({ bundles }) => {
    // The id alone doesn't tell the world, so the bundles are searched in turn up to the first
    // match. A deleted asset isn't found and ends in the error below.
    for (const bundle of bundles) {
      const asset = findAsset(bundle, kind, entityId)
      if (!asset) continue
      // The name has to be read before the change, which alters this same object; afterwards the
      // former one would be gone.
      const { name: former } = asset
      const result = change(asset, bundle)
      // Other assets may be named after this one, so a new name is carried over to them within the
      // same stored change.
      if (asset.name !== former) renameNamedAfter(bundle, kind, { former, name: asset.name })
      bundle.world.updatedAt = now()
      return result
    }
    throw new Error(`${ASSET_TITLES[kind]} ${entityId} was not found.`)
  })
}

function renameNamedAfter(bundle: WorldBundle, kind: WorldAssetKind, renaming: { former: string; name: string }): void {
  // Deleted assets are left out both as candidates for renaming and as holders of names.
  const listOf = (other: WorldAssetKind) => assetsOf(bundle, other).filter(({ status }) => status !== 'deleted')
  for (const { asset, name } of listNamedAfter(listOf(kind), renaming, WORLD_ASSET_KINDS.flatMap(listOf))) {
    // A renamed asset counts as changed, so it gets a higher revision and a new date like one that
    // was edited directly.
    Object.assign(asset, { name, revision: asset.revision + 1, updatedAt: now() })
  }
}

export function findAsset(bundle: WorldBundle, kind: WorldAssetKind, entityId: string | undefined): WorldAsset | undefined {
  return assetsOf(bundle, kind).find(({ id, status }) => id === entityId && status !== 'deleted')
}

/** Deleted ones, too. */
export function assetsOf(bundle: WorldBundle, kind: WorldAssetKind): WorldAsset[] {
  // These are the bundle's own arrays, so pushing to one of them changes the bundle.
  return { character: bundle.characters, scene: bundle.scenes, prop: bundle.props }[kind]
}

/**
 * The array is new but the records in it are the bundle's own: a change to a record reaches the
 * bundle, while adding to or removing from the array doesn't.
 */
export function allAssetsOf({ characters, scenes, props }: WorldBundle): WorldAsset[] {
  return [...characters, ...scenes, ...props]
}

/** The bundle as readers get it, without deleted assets and their images. */
export function visibleBrowserBundle(bundle: WorldBundle): WorldBundle {
  const isVisible = ({ status }: WorldAsset) => status !== 'deleted'
  // Collected over all three kinds, because attachments name their parent by id alone.
  const visibleIds = new Set(
    allAssetsOf(bundle)
      .filter(isVisible)
      .map(({ id }) => id),
  )
  const withVisibleParent = (attachments: AssetAttachmentRecord[]) => attachments.filter(({ parentId }) => visibleIds.has(parentId))
  return {
    ...bundle,
    characters: bundle.characters.filter(isVisible),
    characterAssets: withVisibleParent(bundle.characterAssets),
    scenes: bundle.scenes.filter(isVisible),
    sceneAssets: withVisibleParent(bundle.sceneAssets),
    props: bundle.props.filter(isVisible),
    propAssets: withVisibleParent(bundle.propAssets),
  }
}

function parseWorldState(value: unknown): BrowserWorldState | undefined {
  // Undefined makes the store treat the text as unreadable: reads answer an empty state, and the
  // next write first moves the text to a separate key.
  if (!isRecord(value) || !Array.isArray(value.bundles)) return undefined
  const bundles = (value.bundles as WorldBundle[]).map((bundle) => ({
    ...bundle,
    assetImageVersions: (toList(bundle.assetImageVersions) as WorldAssetImageVersion[]).map(withDescription),
  }))
  return { bundles, draftAssets: toList(value.draftAssets) as DraftAsset[] }
}

/** Older versions kept none. An image that the user brought had no description; that of a generated one isn't known. */
function withDescription(version: WorldAssetImageVersion): WorldAssetImageVersion {
  return { ...version, description: version.description ?? (version.source === 'uploaded' ? '' : null) }
}
