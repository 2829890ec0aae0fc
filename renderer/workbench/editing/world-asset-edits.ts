import { type OutsideChange, recordedCanvasHistoryCommit } from '#schema/canvas/canvas-history-commit'
import type { JsonRecord } from '#schema/record-reading'
import type { NewCharacter, NewSceneOrProp, WorldAssetSelection } from '#schema/records/new-world-records'
import type { CharacterRecord, SceneRecord, WorldBundle } from '#schema/records/world'
import { applyPropertyChanges, listPropertyChanges } from '#interface-rules/canvas/canvas-history-patch'
import { renameWorldAssetOnCanvas } from '#interface-rules/script-assets/renamed-asset'
import { localizeUserError } from '../../foundation/errors'
import { appToast } from '../../foundation/toasts'
import { queryClient } from '../../library/query-cache'
import { activateStoredWorldAssetImageVersion } from '../../library/worlds/stored-draft-assets'
import { getStoredWorld, UPDATE_STORED_ASSET } from '../../library/worlds/stored-worlds'
import { refreshCanonicalWorld, showEntityName, showWorldBundle } from '../../library/worlds/world-cache'
import { worldQueryKeys } from '../../library/worlds/world-query-keys'
import type { CanvasEditor } from '../editor/canvas-editor'

export interface EditedWorldAsset extends WorldAssetSelection {
  worldId: string
}

type Entity = CharacterRecord | SceneRecord

/** What people decide of an asset. */
interface AssetState {
  id: string
  name: string
  /** The one of its pictures that stands for it. */
  versionId: string | undefined
  [field: string]: unknown
}

/** One after the other, whichever canvas they come from. */
let lastEdit: Promise<unknown> = Promise.resolve()
let waiting = 0

function enqueue<Result>(act: () => Promise<Result>): Promise<Result> {
  waiting += 1
  const done = lastEdit.then(act).finally(() => (waiting -= 1))
  lastEdit = done.catch(() => {})
  return done
}

/** While this is so, a World may still tell the canvas what it said before. */
export const isEditingWorld = (): boolean => waiting > 0

/**
 * Changes an asset of a World from a canvas, as an undo step there, together with its name in the storyboards. Undo brings back what nobody
 * else has changed since, be it an agent, another project of the World or another device. On the screen of a node, the step is one of that.
 * What was written before a failure can be undone, too.
 */
export function editWorldAsset<Result>(
  editor: CanvasEditor,
  asset: EditedWorldAsset,
  change: () => Promise<Result>,
  screen?: string,
): Promise<Result> {
  return enqueue(async () => {
    const before = readState(await getStoredWorld(asset.worldId), asset)
    try {
      return await change()
    } finally {
      const world = await getStoredWorld(asset.worldId)
      if (world) showWorldBundle(queryClient, world)
      const after = readState(world, asset)
      if (before && after && editor.isOpen()) recordEdit(editor, asset, before, after, screen)
    }
  })
}

function recordEdit(editor: CanvasEditor, asset: EditedWorldAsset, before: AssetState, after: AssetState, screen: string | undefined) {
  // A first picture can't be taken away again.
  const changes = listPropertyChanges(before, before.versionId ? after : { ...after, versionId: undefined })
  if (changes.length === 0) return
  const outside: OutsideChange = {
    undo: () => takeStep(editor, asset, (state) => applyPropertyChanges(state, changes, 'undo') as AssetState),
    redo: () => takeStep(editor, asset, (state) => applyPropertyChanges(state, changes, 'redo') as AssetState),
  }
  const document = editor.documentRef.current
  const isRenamed = after.name !== before.name && asset.worldId === editor.get().project.activeWorldId
  const renamed = isRenamed ? renameWorldAssetOnCanvas(document, asset.entityId, after.name) : document
  editor.saveDocument(renamed, recordedCanvasHistoryCommit('world.edit-asset', { outside, screen }))
}

function takeStep({ get }: CanvasEditor, asset: EditedWorldAsset, exchange: (state: AssetState) => AssetState): boolean {
  const shown = queryClient.getQueryData<WorldBundle | null>(worldQueryKeys.detail(asset.worldId))
  const state = readState(shown ?? null, asset)
  // What isn't shown anywhere may not have been read.
  if (shown !== undefined && (!state || exchange(state) === state)) return false
  if (state) show(asset, exchange(state))
  enqueue(() => write(asset, exchange)).catch((error: unknown) => {
    console.error('[TovanStudio][canvas] A World kept what was undone.', error)
    appToast.errorFrom(error, localizeUserError(error, get().t, 'common.errors.requestFailed'))
  })
  return true
}

function readState(world: WorldBundle | null, { kind, entityId }: WorldAssetSelection): AssetState | undefined {
  const entities: readonly Entity[] = world?.[`${kind}s`] ?? []
  const entity = entities.find(({ id }) => id === entityId)
  if (!world || !entity) return undefined
  const { id, name } = entity
  const versionId = world.assetImageVersions.find((version) => version.entityId === id && version.isCurrent)?.id
  if (!('dna' in entity)) return { id, name, versionId, description: entity.description, metadata: entity.metadata }
  return { id, name, versionId, gender: entity.gender, dna: entity.dna, voiceProfile: entity.voiceProfile }
}

/** Until the store has answered, the World would give the canvas back what was undone. */
function show({ worldId, kind, entityId }: EditedWorldAsset, { versionId: _version, ...fields }: AssetState): void {
  showEntityName(queryClient, worldId, kind, entityId, fields.name)
  queryClient.setQueryData<WorldBundle | null>(worldQueryKeys.detail(worldId), (world) => {
    const entities: readonly Entity[] = world?.[`${kind}s`] ?? []
    return world && { ...world, [`${kind}s`]: entities.map((entity) => (entity.id === entityId ? { ...entity, ...fields } : entity)) }
  })
}

async function write(asset: EditedWorldAsset, exchange: (state: AssetState) => AssetState): Promise<void> {
  const { worldId, kind, entityId } = asset
  try {
    const stored = readState(await getStoredWorld(worldId), asset)
    const next = stored && exchange(stored)
    if (!next || next === stored) return
    const { id: _id, versionId, ...fields } = next
    // The texts that the picture remembers come with it.
    if (versionId && versionId !== stored.versionId)
      await activateStoredWorldAssetImageVersion({ worldId, entityKind: kind, entityId, versionId })
    await UPDATE_STORED_ASSET[kind](entityId, fields as JsonRecord & NewCharacter & NewSceneOrProp)
  } finally {
    await refreshCanonicalWorld(queryClient, worldId)
  }
}
