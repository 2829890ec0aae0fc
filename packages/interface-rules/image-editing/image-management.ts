import { NOVEL_ASSET_KINDS } from '#schema/scripts/assets/novel-asset-candidate'
import type { CanvasWindow } from '#schema/canvas/canvas-document'
import { asNode, type ImageGenerationData } from '#schema/canvas/node-data'
import { setFields } from '#schema/production/set-fields'
import { cutText, isOneOf, type JsonRecord, toList, toText } from '#schema/record-reading'
import type { DraftTargetKind } from '#schema/records/draft-asset'
import type { WorldAssetKind, WorldBundle } from '#schema/records/world'
import { fallbackAssetName, isLongAssetName, isPromptLikeAssetName, normalizeAssetCandidateName } from '#schema/scripts/assets/asset-naming'

// Keeping a node's image beyond the canvas: as a draft, or as the image of something in a world.

export interface ImageTargetSelection {
  kind: DraftTargetKind
  entityId?: string | undefined
}

export interface WorldAssetEditorTarget {
  worldId: string
  kind: WorldAssetKind
  id: string
}

const WORLD_IMAGE_KINDS = [...NOVEL_ASSET_KINDS, 'style_ref'] as const
const MAX_LABEL_LENGTH = 48

export const manageableTargetKinds = ['shot_concept', ...NOVEL_ASSET_KINDS] as const

export const isGeneratedWorldImageTargetKind = (kind: string) => isOneOf(WORLD_IMAGE_KINDS, kind)
export const needsTargetEntity = (kind: string) => isOneOf(NOVEL_ASSET_KINDS, kind)
export const getImageDraftWorldId = (kind: string, worldId: string | undefined) =>
  isGeneratedWorldImageTargetKind(kind) ? worldId : undefined

export function readImageTarget({ targetAsset }: ImageGenerationData): ImageTargetSelection {
  return { kind: targetAsset?.kind ?? 'shot_concept', entityId: targetAsset?.entityId }
}

export function isSameImageTarget(first: { kind?: unknown; entityId?: unknown }, second: ImageTargetSelection): boolean {
  return first.kind === second.kind && toText(first.entityId) === toText(second.entityId)
}

export function getTargetEntityOptions(kind: string, world: WorldBundle | null | undefined): { id: string; name: string }[] {
  if (!world || !needsTargetEntity(kind)) return []
  if (kind === 'character_sheet') {
    return world.characters.map(({ id, name, dna }) => ({
      id,
      name: displayTargetEntityName(name, 'character', toText(dna.profile) || toText(dna.sourcePrompt)),
    }))
  }
  const [entities, entityKind] = kind === 'scene_ref' ? ([world.scenes, 'scene'] as const) : ([world.props, 'prop'] as const)
  return entities.map(({ id, name, description }) => ({ id, name: displayTargetEntityName(name, entityKind, description) }))
}

export function getDefaultTargetEntityId(kind: string, world: WorldBundle | null | undefined): string | undefined {
  const options = getTargetEntityOptions(kind, world)
  return options.length === 1 ? options[0]?.id : undefined
}

/** A picture that the user has brought in has no prompt, and goes by the title of its node. */
export function createGeneratedImageLabel(kind: string, prompt: string | undefined, title: string): string {
  return cutText(toText(prompt) || toText(title), MAX_LABEL_LENGTH) || kind
}

export function createGenerationSource(windowId: string, targetKind: string, data: ImageGenerationData): JsonRecord {
  const { prompt, targetAsset, assembledReferences } = data
  return setFields({
    ...{ source: 'canvas_image_generation', windowId, targetKind, prompt },
    assembledReferenceCount: toList(assembledReferences?.references).length,
    warningCount: toList(assembledReferences?.warnings).length,
    assetName: targetAsset?.name,
    characterGender: targetAsset?.gender,
    characterVoiceDirection: targetAsset?.voiceDirection,
    assetDescription: targetAsset?.description,
    assetFilePath: data.imageAssetFilePath,
  })
}

export function createImageTargetPatch(data: ImageGenerationData, { kind, entityId }: ImageTargetSelection, worldId: string | undefined) {
  const targetAsset = setFields({ ...data.targetAsset, kind, entityId, attachToWorld: isGeneratedWorldImageTargetKind(kind) })
  return { worldId, targetAsset } satisfies ImageGenerationData
}

export function resolveCanvasWorldAssetEditorTarget(node: CanvasWindow, activeWorldId: string | null): WorldAssetEditorTarget | undefined {
  const { worldId: ownWorldId, entityId, entityType: kind } = asNode(node, 'world-asset')?.data ?? {}
  const [worldId, id] = [toText(ownWorldId) || toText(activeWorldId), toText(entityId)]
  return worldId && id && isOneOf(['character', 'scene', 'prop'] as const, kind) ? { worldId, kind, id } : undefined
}

function displayTargetEntityName(name: string, kind: WorldAssetKind, summary: string | null): string {
  if (isLongAssetName(name)) return name
  const fallback = (!isPromptLikeAssetName(name) && name.trim()) || fallbackAssetName(kind)
  return normalizeAssetCandidateName({ kind, name, summary, imagePrompt: name, fallback }) ?? fallback
}
