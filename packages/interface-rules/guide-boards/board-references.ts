import type { CanvasDocument, CanvasWindow } from '#schema/canvas/canvas-document'
import { indexInputs, indexWindows } from '#schema/canvas/canvas-index'
import { getVideoManualReferences, type ManualReference } from '#schema/canvas/generation-inputs/manual-references'
import { asNode, type CanvasNode, type VideoGenerationData } from '#schema/canvas/node-data'
import { getReferenceWindowsForScriptMentionRefs } from '#schema/canvas/script-reference-windows'
import { isStoryboardGuideBoard } from '#schema/canvas/script-shots'
import type { GeneratedScript, GeneratedScriptShot } from '#schema/production/generated-script'
import { normalizeReferencePolicy, type ReferencePolicy, type RevisionRef } from '#schema/production/reference-policy'
import { setFields } from '#schema/production/set-fields'
import { isOneOf, numberOr, toText, toTexts } from '#schema/record-reading'
import { WORLD_ASSET_KINDS, type WorldAssetKind } from '#schema/records/world'
import { resolveScriptShotReferencedAssets } from '#schema/scripts/mentions/referenced-assets'
import { getReferenceWindowsForScriptAssets, getScriptConnectedReferenceWindows, readNodeSubject } from '#schema/canvas/asset-windows'
import type { ReferenceBinding } from './board-prompt'

// A board must show the same people, place and props as the video that follows it.

/** For a board drawn from the script: the nodes of what the shot names, or else all that feed the script. */
export function getShotReferenceWindows(
  document: CanvasDocument,
  scriptWindowId: string,
  script: GeneratedScript,
  shot: GeneratedScriptShot,
) {
  const connected = getScriptConnectedReferenceWindows(document, scriptWindowId).filter((window) => !isStoryboardGuideBoard(window))
  const named = [
    ...getReferenceWindowsForScriptAssets(resolveScriptShotReferencedAssets(script, shot), connected),
    ...getReferenceWindowsForScriptMentionRefs(shot, document.windows).filter((window) => !isStoryboardGuideBoard(window)),
  ]
  return [...new Set(named.length > 0 ? named : connected)]
}

/** The best node of the canvas for each entity that the video's policy names, then its inputs that show no entity. */
export function getStoryboardGuideBoardVideoReferenceWindows(document: CanvasDocument, { id, data }: CanvasNode<'video-generation'>) {
  const sourceIds = [
    ...(indexInputs(document.connections).get(id) ?? []).map(({ fromWindowId }) => fromWindowId),
    ...[
      data.sourceScriptReferenceWindowIds,
      data.sourceScriptMentionWindowIds,
      data.promptMentionReferenceWindowIds,
      data.promptMentionAutoReferenceWindowIds,
    ].flatMap(toTexts),
  ]
  const removed = toTexts(data.removedEntityIds)
  const sources = [...new Set(sourceIds)]
    .flatMap((one) => indexWindows(document.windows).get(one) ?? [])
    .filter((window) => isGuideBoardVisualReference(window) && !removed.includes(readNodeSubject(window).entityId ?? ''))
  const policy = createStoryboardGuideBoardReferencePolicy(data)
  if (!policy) return sources
  const references = document.windows.filter(isGuideBoardVisualReference).map((window) => ({ window, ...readNodeSubject(window) }))
  const required = listRequiredReferences(policy).flatMap(({ kind, ref }) => {
    const candidates = references.filter((one) => one.kind === kind && one.entityId === ref.id).map(({ window }) => window)
    return selectBestEntityReference(candidates, sourceIds, ref.revision) ?? []
  })
  return [...new Set([...required, ...sources.filter((window) => !showsEntity(window))])]
}

/** What the prompt mentions rules over what the node refers to. Style, board and voice are left out. */
export function createStoryboardGuideBoardReferencePolicy(video: VideoGenerationData): ReferencePolicy | undefined {
  const removed = toTexts(video.removedEntityIds)
  const isKept = ({ id }: RevisionRef) => !removed.includes(id)
  return [video.promptMentionReferencePolicy, video.referencePolicy]
    .map(normalizeReferencePolicy)
    .map(({ characterRefs, sceneRef, propRefs }) =>
      setFields<ReferencePolicy>({
        characterRefs: characterRefs.filter(isKept),
        sceneRef: sceneRef && isKept(sceneRef) ? sceneRef : undefined,
        propRefs: propRefs.filter(isKept),
      }),
    )
    .find((policy) => listRequiredReferences(policy).length > 0)
}

export function getReferenceBinding(window: CanvasWindow): ReferenceBinding {
  const { kind, name } = readNodeSubject(window)
  const asset = asNode(window, 'world-asset')?.data
  const image = asNode(window, 'image-generation')?.data
  const texts = asset
    ? [asset.description, asset.prompt, asset.imageGeneration?.targetAsset?.description]
    : [image?.targetAsset?.description, image?.prompt]
  return {
    kind: kind ?? (image?.targetAsset?.kind === 'shot_concept' ? 'spatial' : 'image'),
    name: name.trim(),
    description: texts.map(toText).find(Boolean),
  }
}

/** The images among the video's uploads. */
export function createStoryboardGuideBoardManualReferences(video: VideoGenerationData): ManualReference[] | undefined {
  const images = getVideoManualReferences(video)
    .filter(({ mediaKind }) => mediaKind === 'image')
    .map(({ id, blobHash, label, fileName, mimeType, sizeBytes, previewUrl, addedAt }) =>
      setFields<ManualReference>({ id, blobHash, label, fileName, mimeType, sizeBytes, previewUrl, addedAt }),
    )
  return images.length > 0 ? images : undefined
}

export function getStoryboardGuideBoardReferenceNames(
  windows: readonly CanvasWindow[],
  uploads: readonly ManualReference[] = [],
): string[] {
  const names = [...windows.map((window) => readNodeSubject(window).name), ...uploads.map(({ label, fileName }) => label ?? fileName)]
  return [...new Set(names.map(toText))].filter(Boolean)
}

function isGuideBoardVisualReference(window: CanvasWindow): boolean {
  if (window.type === 'world-asset') return isOneOf([...WORLD_ASSET_KINDS, 'shared_asset'], window.data.entityType)
  const image = asNode(window, 'image-generation')?.data
  return image !== undefined && !isOneOf(['style_ref', 'motion_board'], image.targetAsset?.kind)
}

function showsEntity(window: CanvasWindow): boolean {
  const { kind, entityId } = readNodeSubject(window)
  return Boolean(kind && entityId)
}

function listRequiredReferences({ characterRefs, sceneRef, propRefs }: ReferencePolicy): { kind: WorldAssetKind; ref: RevisionRef }[] {
  const refs = { character: characterRefs, scene: sceneRef ? [sceneRef] : [], prop: propRefs }
  return WORLD_ASSET_KINDS.flatMap((kind) => refs[kind].map((ref) => ({ kind, ref })))
}

/** The wanted revision, else the latest; among equals the video's own input. */
function selectBestEntityReference(candidates: readonly CanvasWindow[], sourceIds: readonly string[], wanted: number | undefined) {
  const revisionOf = ({ data }: CanvasWindow) => numberOr(data.entityRevision, -1)
  const isWanted = (window: CanvasWindow) => Number(revisionOf(window) === wanted)
  const placeOf = ({ id }: CanvasWindow) => (sourceIds.includes(id) ? sourceIds.lastIndexOf(id) : sourceIds.length)
  return candidates.toSorted((a, b) => isWanted(b) - isWanted(a) || revisionOf(b) - revisionOf(a) || placeOf(a) - placeOf(b))[0]
}
