/*
 * Finds or makes the world that belongs to one style request, then brings its style and reference
 * image up to date. Each request has an operation id, which is looked for in the styles of the
 * stored worlds before anything is created. This makes the steps repeatable: an attempt that broke
 * off after creation goes on with the same world, and writes the style or attaches the image only
 * where that is still needed.
 */
import { findDuplicateName } from '#schema/entity-names'
import { isEqual } from '#schema/is-equal'
import type { WorldStyleProfile } from '#schema/production/styles/world-style'
import { readString } from '#schema/record-reading'
import type { WorldBundle, WorldSummary } from '#schema/records/world'
import {
  createSelectedWorldStyle,
  creationOperationKey,
  type StyleReference,
  type StyleSelection,
  scriptStyleWorldCreationId,
} from '#interface-rules/styles/style-world'
import { createUniqueNumberedName } from '../../foundation/controls'
import {
  attachStoredWorldSharedAsset,
  createStoredWorld,
  getStoredWorld,
  listStoredWorlds,
  updateStoredWorld,
} from '../../library/worlds/stored-worlds'

export interface StyleWorldRequest {
  projectId: string
  workspaceId: string
  /** The script node that asks. Without one, the request is known by its own id. */
  scriptWindowId?: string | undefined
  /**
   * Tells requests without a script node apart. With a script node it has no part in the operation
   * id.
   */
  bindingRequestId: string
  worldNameBase: string
  style: StyleSelection
}

/** A world with just this style. A repeated request finds the world of the first attempt, however far that came. */
export async function ensureScriptStyleWorld(request: StyleWorldRequest): Promise<WorldBundle> {
  const { projectId, workspaceId, scriptWindowId, worldNameBase } = request
  // The same script node in the same project gives the same id for every request. Without a node,
  // only a repeat with the same bindingRequestId finds the earlier world.
  const operationId = scriptWindowId
    ? scriptStyleWorldCreationId(projectId, scriptWindowId)
    : `project-style-world:${projectId}:${request.bindingRequestId}`
  // Earlier attempts and taken names are looked up within the workspace, so a world of another one
  // is neither reused nor in the way of a name.
  const worlds = (await listStoredWorlds()).filter((world) => world.workspaceId === workspaceId)
  const found = await findOperationWorld(worlds, operationId)
  const { style, profile } = createSelectedWorldStyle(request.style, operationId, found?.style)

  const names = worlds.map((world) => world.name)
  // Matters for a new world only. One that was found keeps its name, though that name is in the
  // list and may lead to a numbered one here.
  const name = findDuplicateName(worlds, worldNameBase) ? createUniqueNumberedName(worldNameBase, names) : worldNameBase
  const { id } = found ?? (await createStoredWorld({ workspaceId, name, lore: {}, style }))
  // A repeated request may bring another style than the first attempt did. An equal style saves
  // the write.
  if (found && !isEqual(found.style, style)) await updateStoredWorld(id, { style })
  // Read back in full, because the check for the reference image needs the world's stored shared
  // assets.
  const bundle = await loadWorld(id, 'The script style World could not be loaded.')
  if (!request.style.styleReference) return bundle
  await ensureStyleReference(bundle, profile, request.style.styleReference, projectId)
  // Loaded once more, so that the returned bundle includes an image that was just attached.
  return loadWorld(id, 'The script style World could not be reloaded.')
}

/**
 * Reads the worlds one after the other and stops at the first match. A world that can no longer be
 * read is passed over.
 */
async function findOperationWorld(worlds: readonly WorldSummary[], operationId: string) {
  for (const { id } of worlds) {
    const world = (await getStoredWorld(id))?.world
    if (world?.style[creationOperationKey] === operationId) return world
  }
  return undefined
}

async function loadWorld(worldId: string, failure: string): Promise<WorldBundle> {
  const bundle = await getStoredWorld(worldId)
  if (!bundle) throw new Error(failure)
  return bundle
}

const WORKFLOW_SOURCE = 'script_style_preflight'

async function ensureStyleReference(
  { world, sharedAssets }: WorldBundle,
  profile: WorldStyleProfile,
  image: StyleReference,
  projectId: string,
) {
  const { blobHash, fileName, previewUrl, generationSource: generated, prompt } = image
  // An image counts as attached only if kind, hash and style profile all agree, so the same file
  // under another profile is attached again. Where an asset has no profile id of its own, the one
  // in its generationSource is used.
  const isAttached = sharedAssets.some(
    (asset) =>
      asset.kind === 'style_ref' &&
      asset.blobHash === blobHash &&
      (asset.styleProfileId ?? readString(asset.generationSource, 'styleProfileId')) === profile.id,
  )
  if (isAttached) return
  // For a generated image, `source` comes after the spread and so replaces the one it had. An
  // imported image keeps 'local_import' as its source and names the workflow in a field of its
  // own.
  const origin = generated
    ? { ...generated, source: WORKFLOW_SOURCE, ...(prompt && { prompt }) }
    : { source: 'local_import', fileName, ...(previewUrl && { previewUrl }), workflowSource: WORKFLOW_SOURCE }
  await attachStoredWorldSharedAsset(world.id, {
    kind: 'style_ref',
    blobHash,
    previewUrl: previewUrl ?? null,
    mimeType: image.mimeType ?? null,
    sizeBytes: image.sizeBytes ?? null,
    label: profile.name,
    styleProfileId: profile.id,
    generationSource: { ...origin, projectId, worldId: world.id, styleProfileId: profile.id, styleProfileName: profile.name },
  })
}
