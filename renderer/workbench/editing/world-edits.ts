import { type OutsideChange, recordedCanvasHistoryCommit } from '#schema/canvas/canvas-history-commit'
import type { CanvasDocument } from '#schema/canvas/canvas-document'
import { toText } from '#schema/record-reading'
import type { WorldAssetSelection } from '#schema/records/new-world-records'
import type { CharacterRecord, SceneRecord, WorldAssetKind, WorldBundle } from '#schema/records/world'
import { applyPropertyChanges, listPropertyChanges, type PropertyChange } from '#interface-rules/canvas/canvas-history-patch'
import { renameWorldAssetOnCanvas } from '#schema/canvas/renamed-assets'
import { assetFormDirty, assetFormFromCard, buildAssetGroups, findAssetCardById } from '#interface-rules/world-assets/index'
import { localizeUserError } from '../../foundation/errors'
import type { Translate } from '../../foundation/texts/i18n'
import type { MessageKey } from '../../foundation/texts/messages'
import { appToast } from '../../foundation/toasts'
import { queryClient } from '../../library/query-cache'
import { activateStoredWorldAssetImageVersion } from '../../library/worlds/stored-draft-assets'
import {
  deleteStoredWorldAssets,
  getStoredWorld,
  undoStoredWorldAssetDeletion,
  UPDATE_STORED_ASSET,
  updateStoredWorld,
} from '../../library/worlds/stored-worlds'
import { refreshCanonicalWorld, showEntityName, showWorldBundle } from '../../library/worlds/world-cache'
import { worldQueryKeys } from '../../library/worlds/world-query-keys'
import type { CanvasEditor } from '../editor/canvas-editor'

/** The World itself, or one of its assets. */
export interface EditedInWorld {
  worldId: string
  kind: WorldAssetKind | 'world'
  id: string
}

type Entity = CharacterRecord | SceneRecord

/** What people decide of it. */
interface EditedState {
  id: string
  name: string
  /** The one of an asset's pictures that stands for it. */
  versionId?: string | undefined
  [field: string]: unknown
}

type DeletedWorldAssets = Awaited<ReturnType<typeof deleteStoredWorldAssets>>

interface StepOptions {
  /** The node on whose own screen it is done. */
  screen?: string
  /** What changes on the canvas with it, once it has succeeded. */
  follow?: (document: CanvasDocument) => CanvasDocument
}

type Exchange = (state: EditedState) => EditedState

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
 * Changes a World or one of its assets from a canvas, as an undo step there, together with the asset's name in the storyboards. Undo brings back
 * what nobody else has changed since, be it an agent, another project of the World or another device. What was written before a failure can be
 * undone, too.
 */
export function editWorld<Result>(
  editor: CanvasEditor,
  edited: EditedInWorld,
  change: () => Promise<Result>,
  { screen, follow }: StepOptions = {},
): Promise<Result> {
  return enqueue(async () => {
    const before = await getStoredWorld(edited.worldId)
    let hasSucceeded = false
    try {
      const result = await change()
      hasSucceeded = true
      return result
    } finally {
      const after = await getStoredWorld(edited.worldId)
      if (after) showWorldBundle(queryClient, after)
      if (before && after && editor.isOpen())
        recordEdit(editor, edited, [before, after], { screen, follow: hasSucceeded ? follow : undefined })
    }
  })
}

function recordEdit(
  editor: CanvasEditor,
  edited: EditedInWorld,
  worlds: [before: WorldBundle, after: WorldBundle],
  { screen, follow = (document) => document }: StepOptions,
) {
  const changes = listSeenChanges(worlds, edited)
  const document = editor.documentRef.current
  if (changes.length === 0) {
    const followed = follow(document)
    if (followed !== document) editor.saveDocument(followed)
    return
  }
  // The history outlives the editor, and must not hold it.
  const { t, project } = editor.get()
  const outside: OutsideChange = {
    undo: () => takeStep(t, edited, (state) => applyPropertyChanges(state, changes, 'undo') as EditedState),
    redo: () => takeStep(t, edited, (state) => applyPropertyChanges(state, changes, 'redo') as EditedState),
  }
  const name = changes.find(({ path }) => path[0] === 'name')?.after
  const isRenamed = name?.exists && edited.worldId === project.activeWorldId
  const renamed = isRenamed ? renameWorldAssetOnCanvas(document, edited.id, toText(name.value)) : document
  editor.saveDocument(follow(renamed), recordedCanvasHistoryCommit('world.edit', { outside, screen }))
}

/** None where only facts were filled in that the user doesn't see, as by each save. */
function listSeenChanges(worlds: WorldBundle[], edited: EditedInWorld): PropertyChange[] {
  const { kind, id } = edited
  const [before, after] = worlds.map((world) => readState(world, edited))
  if (!before || !after) return []
  // A first picture can't be taken away again.
  const changes = listPropertyChanges(before, before.versionId ? after : { ...after, versionId: undefined })
  if (kind === 'world' || changes.some(({ path }) => path[0] === 'versionId')) return changes
  const [was, is] = worlds.map((world) => findAssetCardById(buildAssetGroups(world)[kind], id))
  return was && is && assetFormDirty(assetFormFromCard(is), assetFormFromCard(was)) ? changes : []
}

/**
 * How a deletion of a World's assets is taken back and done again, as part of an undo step. Nothing of it is left once somebody has brought
 * them back, or deleted them again.
 */
export function createDeletionStep(t: Translate, deletion: DeletedWorldAssets): OutsideChange {
  const { worldId, deletedAssets } = deletion
  const key = worldQueryKeys.detail(worldId)
  let { undoToken } = deletion
  const isGone = ({ kind, entityId }: WorldAssetSelection) =>
    !readState(queryClient.getQueryData<WorldBundle | null>(key) ?? null, { worldId, kind, id: entityId })
  const run = (act: () => Promise<void>, failure: MessageKey) =>
    void enqueue(act).catch((error: unknown) => {
      console.error('[TovanStudio][canvas] The assets of a World stayed as they were.', error)
      appToast.errorFrom(error, t(failure))
    })
  // An undo may come before the page has read the World again.
  queryClient.setQueryData<WorldBundle | null>(key, (world) => world && withoutAssets(world, deletedAssets))
  return {
    undo() {
      if (!deletedAssets.every(isGone)) return false
      run(async () => showWorldBundle(queryClient, await undoStoredWorldAssetDeletion(undoToken)), 'worlds.batchDelete.restoreFailed')
      return true
    },
    redo() {
      if (deletedAssets.some(isGone)) return false
      run(async () => {
        ;({ undoToken } = await deleteStoredWorldAssets({ worldId, assets: deletedAssets }))
        await refreshCanonicalWorld(queryClient, worldId)
      }, 'worlds.batchDelete.failed')
      return true
    },
  }
}

function withoutAssets(world: WorldBundle, deleted: readonly WorldAssetSelection[]): WorldBundle {
  const stays = ({ id }: Entity) => !deleted.some(({ entityId }) => entityId === id)
  return { ...world, characters: world.characters.filter(stays), scenes: world.scenes.filter(stays), props: world.props.filter(stays) }
}

function takeStep(t: Translate, edited: EditedInWorld, exchange: Exchange): boolean {
  const shown = queryClient.getQueryData<WorldBundle | null>(worldQueryKeys.detail(edited.worldId))
  const state = readState(shown ?? null, edited)
  // What isn't shown anywhere may not have been read.
  if (shown !== undefined && (!state || exchange(state) === state)) return false
  if (state) show(edited, exchange(state))
  enqueue(() => write(edited, exchange)).catch((error: unknown) => {
    console.error('[TovanStudio][canvas] A World kept what was undone.', error)
    appToast.errorFrom(error, localizeUserError(error, t, 'common.errors.requestFailed'))
  })
  return true
}

function readState(world: WorldBundle | null, { kind, id }: EditedInWorld): EditedState | undefined {
  if (!world) return undefined
  if (kind === 'world') return { id, name: world.world.name, style: world.world.style }
  const entities: readonly Entity[] = world[`${kind}s`]
  const entity = entities.find((one) => one.id === id)
  if (!entity) return undefined
  const { name } = entity
  const versionId = world.assetImageVersions.find((version) => version.entityId === id && version.isCurrent)?.id
  if (!('dna' in entity)) return { id, name, versionId, description: entity.description, metadata: entity.metadata }
  return { id, name, versionId, gender: entity.gender, dna: entity.dna, voiceProfile: entity.voiceProfile }
}

/** Until the store has answered, the World would give the canvas back what was undone. */
function show({ worldId, kind, id }: EditedInWorld, { versionId: _version, ...fields }: EditedState): void {
  const change = (changed: (world: WorldBundle) => WorldBundle) =>
    queryClient.setQueryData<WorldBundle | null>(worldQueryKeys.detail(worldId), (world) => world && changed(world))
  if (kind === 'world') {
    change((world) => ({ ...world, world: { ...world.world, ...fields } }))
    return
  }
  showEntityName(queryClient, worldId, kind, id, fields.name)
  change((world) => {
    const entities: readonly Entity[] = world[`${kind}s`]
    return { ...world, [`${kind}s`]: entities.map((entity) => (entity.id === id ? { ...entity, ...fields } : entity)) }
  })
}

async function write(edited: EditedInWorld, exchange: Exchange): Promise<void> {
  const { worldId, kind, id } = edited
  try {
    const stored = readState(await getStoredWorld(worldId), edited)
    const next = stored && exchange(stored)
    if (!next || next === stored) return
    const { id: _id, versionId, ...fields } = next
    if (kind === 'world') {
      await updateStoredWorld(worldId, fields)
      return
    }
    // The texts that the picture remembers come with it.
    if (versionId && versionId !== stored.versionId)
      await activateStoredWorldAssetImageVersion({ worldId, entityKind: kind, entityId: id, versionId })
    await UPDATE_STORED_ASSET[kind](id, fields)
  } finally {
    await refreshCanonicalWorld(queryClient, worldId)
  }
}
