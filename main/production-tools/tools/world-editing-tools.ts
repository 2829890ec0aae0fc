import { z } from 'zod'
import { setFields } from '#schema/production/set-fields'
import { isNarrationLabel } from '#schema/production/voices/dialogue'
import { isRecord, readString, toText } from '#schema/record-reading'
import { type SceneRecord, WORLD_ASSET_KINDS, type WorldAssetImageVersion, type WorldBundle } from '#schema/records/world'
import { listWorldEntities } from '#schema/canvas/world-assets/canonical-data'
import { refreshMaterializedWorldCanvases } from '../canvas/episode-canvas'
import { followChange } from '../canvas/follow-change'
import { type CanvasChange, changeCanvases, returnToCanvas } from '../canvas/undo-canvas'
import { assetKind, blobHash, entityStatus, id, jsonObject, text } from '../input-fragments'
import { findMedia, requireWorld } from '../lookups'
import { defineTool } from '../tool'
import { changeAsset, findAssetPicture, warnOfEarlierPictures } from './asset-changes'
import { warnOfDeletedNames } from './former-words'
import { assetLook, describeWorld, inStory, refreshed, restateFacts } from './world-tools'

const patch = {
  name: text.optional(),
  description: z.string().optional(),
  ...assetLook,
  metadata: jsonObject.optional().describe('Further facts. Those that are left out stay; null takes one away.'),
  status: entityStatus.optional(),
}
type SceneChanges = z.output<z.ZodObject<typeof patch>>

const assets = z
  .array(z.object({ kind: assetKind, entityId: id }))
  .min(1)
  .max(200)
const entity = { worldId: id, entityKind: assetKind, entityId: id }

/** What deletions have done to the canvases of projects, by their tokens. */
const canvasesToRestore = new Map<string, Map<string, CanvasChange>>()

export const worldEditingTools = {
  update_scene: defineTool({
    description: 'Change a scene. What is left out stays.',
    input: { sceneId: id, ...patch, inStory },
    run({ sceneId, inStory, ...changes }, { localStore: store }) {
      const stored = store.repositories.worlds.requireScene(sceneId)
      return changeAsset(store, 'scene', stored, () => store.worlds.updateScene(sceneId, withLook(stored, changes)), { inStory })
    },
  }),
  update_prop: defineTool({
    description: 'Change a prop. What is left out stays.',
    input: { propId: id, ...patch, inStory },
    run({ propId, inStory, ...changes }, { localStore: store }) {
      const stored = store.repositories.worlds.requireProp(propId)
      return changeAsset(store, 'prop', stored, () => store.worlds.updateProp(propId, withLook(stored, changes)), { inStory })
    },
  }),
  archive_world: defineTool({
    description: 'Archive a World, and unbind it from its projects.',
    input: { worldId: id },
    run({ worldId }, { localStore: store }) {
      const { status } = requireWorld(store, worldId).world
      store.worldArchive.archiveWorld(worldId)
      return { worldId, status: 'archived', undo: { tool: 'update_world', args: { worldId, status } } }
    },
  }),
  inspect_world_asset_references: defineTool({
    description: 'Count the projects and places that use up to 200 World assets. Call it before delete_world_assets.',
    input: { assets },
    run: ({ assets }, { localStore }) => localStore.worldAssetDeletion.inspectWorldAssetReferences(assets),
  }),
  delete_world_assets: defineTool({
    description:
      'Delete up to 200 characters, scenes or props of a World. Answers an undoToken for undo_world_asset_deletion; later the user finds them in the recycle bin. Nodes and projects are only deleted by the user.',
    input: { worldId: id, assets },
    run(deletion, { localStore: store }) {
      const projectIds = store.projects.listProjects().map(({ id }) => id)
      const bundle = requireWorld(store, deletion.worldId)
      const isDeleted = ({ id }: { id: string }) => deletion.assets.some(({ entityId }) => entityId === id)
      const names = WORLD_ASSET_KINDS.flatMap((kind) => listWorldEntities(bundle, kind).filter(isDeleted)).map(({ name }) => name)
      const { result, canvases } = changeCanvases(store, projectIds, () =>
        refreshed(store, store.worldAssetDeletion.deleteWorldAssets(deletion)),
      )
      canvasesToRestore.set(result.undoToken, canvases)
      // Without a narrator of their own, stories are still told.
      const missed = names.filter((name) => !isNarrationLabel(name))
      return { ...result, warning: warnOfDeletedNames(store, deletion.worldId, missed) }
    },
  }),
  undo_world_asset_deletion: defineTool({
    description: 'Bring back what a deletion removed, while the studio is open.',
    input: { undoToken: id },
    run({ undoToken }, { localStore: store }) {
      const bundle = store.worldAssetDeletion.undoWorldAssetDeletion(undoToken)
      for (const [projectId, change] of canvasesToRestore.get(undoToken) ?? []) {
        followChange(() => returnToCanvas(store, projectId, change))
      }
      canvasesToRestore.delete(undoToken)
      refreshMaterializedWorldCanvases(store, bundle.world.id)
      return describeWorld(bundle)
    },
  }),
  save_world_asset_image: defineTool({
    description: 'Make a stored image the picture of a character, scene or prop. The earlier one stays in its history.',
    input: {
      ...entity,
      blobHash,
      source: z.enum(['generated', 'uploaded']).default('uploaded'),
      description: z.string().optional(),
      imagePrompt: z.string().optional(),
    },
    run({ worldId, entityKind: kind, entityId, blobHash, source, description, imagePrompt }, { localStore: store }) {
      const asset = listWorldEntities(requireWorld(store, worldId), kind).find((candidate) => candidate.id === entityId)
      const file = findMedia(store, blobHash, 'image')
      if (!asset || !file) throw new Error('Canonical World entity and accessible image are required.')
      const earlier = findAssetPicture(store, worldId, entityId)
      const [storedDescription, facts] = 'dna' in asset ? [asset.dna.profile, asset.dna] : [asset.description, asset.metadata]
      const { world: _world, ...saved } = store.generatedWorldAssets.materializeGeneratedWorldAsset({
        ...{ worldId, kind, entityId, name: asset.name, reuseByName: false, description, imagePrompt },
        ...{ blobHash, mimeType: file.mimeType, sizeBytes: file.sizeBytes },
        imageVersion: {
          source,
          description: description ?? toText(storedDescription),
          basePrompt: imagePrompt ?? readString(facts, 'imagePrompt', 'sourcePrompt') ?? '',
          generationPrompt: null,
        },
      })
      refreshMaterializedWorldCanvases(store, worldId)
      const undo = earlier && { tool: 'activate_world_asset_image_version', args: { worldId, ...earlier } }
      return { ...saved, undo, warning: warnOfEarlierPictures(store, worldId, [entityId]) }
    },
  }),
  list_world_asset_image_versions: defineTool({
    description: "List the earlier and present pictures of a World's assets, with their texts.",
    input: { worldId: id, entityKind: assetKind.optional(), entityId: id.optional() },
    run({ worldId, entityKind, entityId }, { localStore }) {
      const bundle = requireWorld(localStore, worldId)
      return bundle.assetImageVersions
        .filter(
          (version) => version.entityKind === (entityKind ?? version.entityKind) && version.entityId === (entityId ?? version.entityId),
        )
        .map((version) => summarizeVersion(version, bundle))
    },
  }),
  activate_world_asset_image_version: defineTool({
    description: "Go back to an earlier picture of an asset, with that version's description and prompt.",
    input: { ...entity, versionId: id },
    run(key, { localStore: store }) {
      const earlier = findAssetPicture(store, key.worldId, key.entityId)
      const { version } = store.worldImageHistory.activateWorldAssetImageVersion(key)
      refreshMaterializedWorldCanvases(store, key.worldId)
      const replaced = earlier && { versionId: earlier.versionId }
      return {
        ...summarizeVersion(version, requireWorld(store, key.worldId)),
        replaced,
        warning: warnOfEarlierPictures(store, key.worldId, [key.entityId]),
      }
    },
  }),
}

/** Each picture with the texts that it brings back. What it was ordered with has thousands of characters. */
function summarizeVersion(version: WorldAssetImageVersion, bundle: WorldBundle) {
  const { id, entityKind, entityId, blobHash, source, isCurrent, createdAt, description, basePrompt, generationSource } = version
  const { assetTexts, originalPrompt } = generationSource
  const entityName = listWorldEntities(bundle, entityKind).find((entity) => entity.id === entityId)?.name
  const texts = isRecord(assetTexts) ? assetTexts : { description, imagePrompt: basePrompt }
  const written = Object.fromEntries(Object.entries(texts).filter(([, value]) => value))
  return { id, entityKind, entityId, entityName, blobHash, source, isCurrent, createdAt, texts: written, prompt: originalPrompt }
}

function withLook(stored: SceneRecord, { visualDescription, imagePrompt, metadata: facts, ...changes }: SceneChanges) {
  const { name, description, metadata } = stored
  // The look of one that was created with a description alone is that description.
  const isDescribedOnce = toText(metadata.visualDescription) === toText(description) && facts?.visualDescription === undefined
  const look = visualDescription ?? (isDescribedOnce ? changes.description : undefined)
  if (facts === undefined && imagePrompt === undefined && look === undefined) return changes
  const texts = setFields({ visualDescription: look, imagePrompt })
  return { ...changes, metadata: restateFacts(metadata, facts, { name: changes.name ?? name, ...texts }) }
}
