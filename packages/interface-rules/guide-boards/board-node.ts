import type { CanvasDocument, CanvasWindow } from '#schema/canvas/canvas-document'
import { createId } from '#schema/canvas/create-id'
import { createGenerationRunId, createNewRunPatch } from '#schema/canvas/generation-state/index'
import { signGuideBoardVideo } from '../canvas/guide-board-sources'
import { findFreePosition } from '#schema/canvas/free-position'
import { rowGap } from '#schema/canvas/layout/layout-gaps'
import { getScriptBatchLayoutOrigin } from '#schema/canvas/layout/script-batches'
import type { CanvasNode, ImageGenerationData } from '#schema/canvas/node-data'
import { getDefaultMediaNodeSize } from '#schema/canvas/node-sizes'
import { normalizeWorkbenchWindow } from '#schema/canvas/normalize-canvas-window'
import { isStoryboardGuideBoard } from '#schema/canvas/script-shots'
import type { GenerationMode } from '#schema/generation/media-requests'
import { DEFAULT_KIE_IMAGE_RESOLUTION } from '#schema/generation/resolutions'
import { setFields } from '#schema/production/set-fields'
import { numberOr, toText } from '#schema/record-reading'
import type { TextLanguage } from '#schema/text-language'
import { resolveScriptGenerationSelection } from '#schema/canvas/generation-selection'
import { isCurrentVideoPromptContext } from '#schema/canvas/script-videos/prompt-context'
import { readStoryboardFormat } from '#schema/canvas/script-videos/storyboard-format'
import type { VideoAspectRatioId } from '#schema/production/shots/shot-generation-contract'
import type { GuideBoardPlan } from './board-plan'
import { buildStoryboardGuideBoardPrompt, resolveStoryboardGuideBoardLayout } from './board-prompt'
import {
  createStoryboardGuideBoardManualReferences,
  createStoryboardGuideBoardReferencePolicy,
  getReferenceBinding,
  getShotReferenceWindows,
  getStoryboardGuideBoardReferenceNames,
  getStoryboardGuideBoardVideoReferenceWindows,
} from './board-references'
import {
  createStoryboardGuideBoardSourceSignature,
  createStoryboardGuideBoardVideoScript,
  resolveStoryboardGuideBoardShot,
} from './board-source'
import { BOARD_WORDING } from './board-wording'

export interface GuideBoardSurroundings {
  title: string
  description: string
  locale: TextLanguage
  worldId: string | undefined
  defaultMode: GenerationMode
  showAspectRatioId?: VideoAspectRatioId | undefined
}

const GAP_BETWEEN_BOARDS = 32

/** The document with the board and its connections, and apart from it the patch that queues the board: undo takes back only the first. */
export function writeGuideBoard(document: CanvasDocument, plan: GuideBoardPlan, surroundings: GuideBoardSurroundings) {
  const { scriptNode, script, shot, board, video } = plan
  const now = new Date().toISOString()
  const references = video
    ? getStoryboardGuideBoardVideoReferenceWindows(document, video)
    : getShotReferenceWindows(document, scriptNode.id, script, shot)
  const data = setFields({ ...board?.data, ...describeBoard(document, plan, references, surroundings) })
  const place = (!board || plan.standsAtVideo) && findBoardPlace(document, plan)
  const zIndex = document.windows.reduce((top, window) => Math.max(top, window.zIndex), 0) + 1
  const base = board ?? { id: createId('window'), type: 'image-generation', x: 0, y: 0, ...getDefaultMediaNodeSize(), zIndex }
  const node = normalizeWorkbenchWindow({ ...base, ...place, title: surroundings.title, data, updatedAt: now })

  const connect = (fromWindowId: string, toWindowId: string) =>
    document.connections.find((known) => known.fromWindowId === fromWindowId && known.toWindowId === toWindowId) ?? {
      ...{ id: createId('connection'), fromWindowId, toWindowId, createdAt: now },
    }
  const connections = [
    ...document.connections.filter(({ fromWindowId, toWindowId }) => fromWindowId !== node.id && toWindowId !== node.id),
    ...[scriptNode, ...references].map(({ id }) => connect(id, node.id)),
    ...plan.videos.map(({ id }) => connect(node.id, id)),
  ]
  const windows = board ? document.windows.map((window) => (window === board ? node : window)) : [...document.windows, node]
  const runPatch: ImageGenerationData = { ...createNewRunPatch(createGenerationRunId(node.id, now), now), ...NO_IMAGE }
  return { document: { ...document, windows, connections }, boardWindowId: node.id, runPatch }
}

const NO_IMAGE: ImageGenerationData = {
  ...{ imageUrl: undefined, imageBlobHash: undefined, imageMimeType: undefined, imageSizeBytes: undefined },
  ...{ imageWidth: undefined, imageHeight: undefined, imageAssetFilePath: undefined, assetStoreError: undefined },
  ...{ assembledReferences: undefined, generationSource: undefined },
  ...{ draftAssetId: undefined, draftAssetWorldId: undefined, savedWorldAsset: undefined },
}

function describeBoard(
  { windows }: CanvasDocument,
  plan: GuideBoardPlan,
  references: readonly CanvasWindow[],
  surroundings: GuideBoardSurroundings,
): ImageGenerationData {
  const { scriptNode, shot, video } = plan
  const { title, description, locale, defaultMode, showAspectRatioId } = surroundings
  const own = plan.board?.data ?? {}
  const script = video ? describeFromVideo(plan, video, references, locale) : plan.script
  const source = { script, shotId: shot.id }
  const userInstruction = toText(own.storyboardGuideUserInstruction) || undefined
  const filmAspectRatioId = video?.data.aspectRatioId ?? readStoryboardFormat(windows, scriptNode.id, showAspectRatioId)
  const { aspectRatioId } = resolveStoryboardGuideBoardLayout(resolveStoryboardGuideBoardShot(script, shot.id), filmAspectRatioId)
  const chooser = own.generationModeSelectionSource === 'manual' ? own : scriptNode.data
  return {
    status: own.status ?? 'idle',
    worldId: video?.data.worldId ?? surroundings.worldId,
    prompt: buildStoryboardGuideBoardPrompt({
      ...source,
      locale,
      userInstruction,
      filmAspectRatioId,
      referenceBindings: video ? references.map(getReferenceBinding) : [],
    }),
    aspectRatioId,
    generationAspectRatioId: aspectRatioId,
    generationMode: resolveScriptGenerationSelection({ ...chooser, status: undefined }, defaultMode).generationMode,
    generationModeSelectionSource: chooser.generationModeSelectionSource ?? 'default',
    imageResolution: own.imageResolution ?? DEFAULT_KIE_IMAGE_RESOLUTION,
    targetAsset: { kind: 'motion_board', name: title, description, attachToWorld: false },
    storyboardGuideBinding: setFields({
      scriptWindowId: scriptNode.id,
      sourceShotId: shot.id,
      sourceShotIndex: shot.index,
      // Of the script's own shot, which is what it is compared with once the board's video is gone.
      sourceSignature: createStoryboardGuideBoardSourceSignature({ script: plan.script, shotId: shot.id }),
      userInstruction,
      version: numberOr(own.storyboardGuideBinding?.version, 0) + 1,
    }),
    storyboardGuideSelection: { scriptWindowId: scriptNode.id, shotId: shot.id },
    storyboardGuideSourceMissing: undefined,
    storyboardGuideSourceVideoWindowId: video?.id,
    storyboardGuideSourceVideoInputSignature: video && signGuideBoardVideo(video.data),
    ...(video && {
      referencePolicy: createStoryboardGuideBoardReferencePolicy(video.data),
      referencePolicySource: undefined,
      promptMentionAutoReferenceWindowIds: undefined,
      manualReferenceImages: createStoryboardGuideBoardManualReferences(video.data),
    }),
  }
}

function describeFromVideo(
  { script, shot }: GuideBoardPlan,
  { data }: CanvasNode<'video-generation'>,
  references: readonly CanvasWindow[],
  locale: TextLanguage,
) {
  const { followVideo } = BOARD_WORDING[locale]
  return createStoryboardGuideBoardVideoScript(script, shot.id, {
    ...(isCurrentVideoPromptContext(data)
      ? data.promptContext
      : { shotSize: followVideo, lightingMood: followVideo, cameraMotion: followVideo }),
    prompt: toText(data.prompt),
    durationSeconds: data.videoDurationSeconds,
    referenceNames: getStoryboardGuideBoardReferenceNames(references, createStoryboardGuideBoardManualReferences(data)),
  })
}

/**
 * Above its video, or free beside that place, since shot videos stand in rows, and outside their group, which would leave it behind when it
 * moves. Without one in a column of boards beside the script.
 */
function findBoardPlace({ windows, groups }: CanvasDocument, { scriptNode, board, video }: GuideBoardPlan) {
  const size = getDefaultMediaNodeSize()
  if (video) {
    const above = { x: video.x + (video.width - size.width) / 2, y: video.y - size.height - rowGap }
    const others = windows.filter(({ id }) => id !== board?.id)
    const frames = groups.filter(({ windowIds }) => !board || !windowIds.includes(board.id))
    return findFreePosition(above, size, [...others, ...frames])
  }
  const { x, y } = getScriptBatchLayoutOrigin({ scriptWindow: scriptNode, items: [size], side: 'right' })
  return { x, y: y + windows.filter(isStoryboardGuideBoard).length * (size.height + GAP_BETWEEN_BOARDS) }
}
