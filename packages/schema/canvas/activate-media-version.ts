/*
 * Puts a stored image or video version back on the node it belongs to and carries the consequences
 * to the nodes around it. For a video, the script's shot is returned first, and only the document
 * that comes out of this is searched for the node and its shot. One pass over the windows then
 * rebuilds the node from its settings and the version's snapshot, drops frame references that
 * point to the video being replaced, and ties a guide board to the videos of its shot. Videos that
 * were not uploaded have their references connected last, on the finished windows.
 */
import { createTovanAssetUrl } from '../blob-hash'
import { normalizeReferencePolicy } from '../production/reference-policy'
import { setFields } from '../production/set-fields'
import { isRecord, type JsonRecord, toRecord, toText } from '../record-reading'
import type { LocalCanvasMediaVersion } from '../records/canvas-media-version'
import type { GeneratedScript, GeneratedScriptShot } from '../production/generated-script'
import type { CanvasDocument, CanvasWindow } from './canvas-document'
import { isImageEditSource } from '../generation/image-edits'
import { getClosestImportedMediaAspectRatioId } from '../generation/media-aspect-ratios'
import { findVideoSourceShot } from './generation-inputs/index'
import { exchangeGenerationSettings } from './media-generation-settings'
import { updateMediaWindow } from './normalize-canvas-window'
import { connectReferencesOfTake } from './removed-references'
import { findScriptShot, mapGeneratedScripts, readGuideBoardBinding, unlessScriptIsDamaged } from './script-shots'
import { followShotLength } from './shot-length'
import { returnShotOfTake } from './shot-of-take'
import { readStoredOrder } from './video-order/video-order'
import { callVersionByPresentNames } from './take-names'
import { createPendingVideoProductionReview } from './video-production-review'

type GuideBoardBinding = NonNullable<ReturnType<typeof readGuideBoardBinding>>

/**
 * Shows a stored version on its node, with the settings it was made with; the shot of a clip says again what it said then. The caller makes
 * sure that the version is of the node's kind and that no generation is running there.
 */
export function activateCanvasMediaVersionInDocument(stored: CanvasDocument, made: LocalCanvasMediaVersion): CanvasDocument {
  // This is `false` for an image and `undefined` when the node is gone; the `|| {}` below turns
  // both into "no script", and the version then keeps the names it was stored with.
  const clip = made.mediaKind === 'video' && stored.windows.find(({ id }) => id === made.windowId)
  const { script } = (clip && findVideoSourceShot(clip.data, stored)) || {}
  const version = script ? callVersionByPresentNames(made, script) : made
  const document = version.mediaKind === 'video' ? unlessScriptIsDamaged(stored, () => returnShotOfTake(stored, version)) : stored
  const now = new Date().toISOString()
  // Must be looked up in `document`, not in `stored`: returning the shot may have put new objects
  // in place, and the pass below finds the node by identity. When the node is gone, no window
  // equals `undefined`, so none is rebuilt.
  const source = document.windows.find(({ id }) => id === version.windowId)
  const isGuideBoard = version.mediaKind === 'image' && source?.type === 'image-generation'
  // Stays undefined for a video version and for an image whose node has no board binding; the pass
  // then leaves the video nodes' board as it is.
  const binding = isGuideBoard ? readGuideBoardBinding(source.data) : undefined
  const scripts = binding ? mapGeneratedScripts(document.windows) : new Map<string, GeneratedScript>()

  // Read after the shot was returned, so that length and settings follow the shot as it now
  // stands.
  const shot = source && findVideoSourceShot(source.data, document)?.shot
  const windows = document.windows.map((window) => {
    const shown = window === source ? showVersion(window, version, now, shot) : window
    if (shown.type !== 'video-generation') return shown
    const { data } = shown
    // Runs for each video node, since the one that continues from this clip is usually another
    // node. Its stored frame belongs to a video that is no longer shown, so the reference goes.
    if (version.mediaKind === 'video' && continuesFromReplacedVideo(data, version)) {
      return { ...shown, data: setFields({ ...data, continuityIncomingReference: undefined }), updatedAt: now }
    }
    return binding ? bindGuideBoardToVideo(shown, binding, scripts, version.blobHash, now) : shown
  })
  const shown = { ...document, windows }
  return version.mediaKind === 'video' && version.source !== 'uploaded' ? connectReferencesOfTake(shown, version.windowId, now) : shown
}

/**
 * Builds the node's data in layers, in which later ones win: what the node held, the settings
 * exchanged for the version's, the outcome of the run, and the media fields. A node of another
 * kind than the version comes back untouched.
 */
function showVersion(
  window: CanvasWindow,
  version: LocalCanvasMediaVersion,
  now: string,
  shot: GeneratedScriptShot | undefined,
): CanvasWindow {
  if (window.type !== `${version.mediaKind}-generation`) return window
  // The hash of what the node shows until now, read before the media fields below replace it,
  // because the exchange of settings needs to know which version is being left.
  const shownBlobHash = toText(window.data[version.mediaKind === 'image' ? 'imageBlobHash' : 'videoBlobHash'])
  const restored: JsonRecord = { ...window.data, ...exchangeGenerationSettings(window.data, shownBlobHash, version, shot) }
  const { generationSnapshot: snapshot, mediaKind } = version
  // Asks the restored settings, not the node's earlier ones: a version whose length was set by
  // hand keeps it, while one that followed the script takes the shot's present length.
  if (shot && restored.videoDurationSource === 'script') Object.assign(restored, followShotLength(snapshot, shot.durationSeconds))
  const isFromOutside = version.source === 'uploaded' || snapshot.canvasRole === 'external_reference'
  // The undefined entries matter: spread over the restored data, they overwrite what an earlier
  // run left there, so a node whose last run failed doesn't show that error beside a complete
  // result.
  const result = {
    canvasRole: isFromOutside ? 'external_reference' : undefined,
    generationRunId: version.generationRunId ?? undefined,
    generationTaskId: version.generationTaskId ?? undefined,
    status: 'complete',
    renderedAspectRatioId:
      toText(snapshot.renderedAspectRatioId) || getClosestImportedMediaAspectRatioId(version.width, version.height, mediaKind),
    completedAt: toText(snapshot.completedAt) || version.createdAt,
    generationSource: isRecord(snapshot.generationSource) ? snapshot.generationSource : undefined,
    generationError: undefined,
    generationErrorCode: undefined,
    generationRetryable: undefined,
    failedAt: undefined,
  }
  // Back on a picture from before its edits, the node is an ordinary one again. A copy stays a copy.
  const isEditedInPlace = toRecord(window.data.imageEditDerivation).sourceWindowId === window.id
  if (isEditedInPlace && !isImageEditSource(snapshot.generationSource)) restored.imageEditDerivation = undefined
  const media = mediaKind === 'image' ? readImageFields(version) : readVideoFields(version, restored, now)
  return updateMediaWindow(window, setFields({ ...restored, ...result, ...media }))
}

/**
 * `??` turns null into undefined but keeps a zero, whereas `||` also turns an empty file path into
 * undefined.
 */
function readImageFields(version: LocalCanvasMediaVersion): JsonRecord {
  return {
    imageUrl: createTovanAssetUrl(version.blobHash),
    imageBlobHash: version.blobHash,
    imageMimeType: version.mimeType ?? undefined,
    imageSizeBytes: version.sizeBytes ?? undefined,
    imageWidth: version.width ?? undefined,
    imageHeight: version.height ?? undefined,
    imageAssetFilePath: toText(version.generationSnapshot.assetFilePath) || undefined,
  }
}

/**
 * Needs the restored settings, not the node's old ones, since the new review is made from the
 * prompt context and the audio choice of this version. Without a source script there is no review.
 */
function readVideoFields(version: LocalCanvasMediaVersion, restored: JsonRecord, now: string): JsonRecord {
  // The default applies to a missing value only: undefined counts as audio on, but a stored null
  // or false reaches the review as false.
  const { generateAudio = true, promptContext, sourceScriptWindowId } = restored
  return {
    resultUrl: createTovanAssetUrl(version.blobHash),
    videoBlobHash: version.blobHash,
    videoMimeType: version.mimeType ?? undefined,
    videoSizeBytes: version.sizeBytes ?? undefined,
    videoWidth: version.width ?? undefined,
    videoHeight: version.height ?? undefined,
    videoResultDurationSeconds: version.durationSeconds ?? undefined,
    videoAssetFilePath: toText(version.generationSnapshot.assetFilePath) || undefined,
    generatedOrder: readStoredOrder(version.generationSnapshot.generatedOrder),
    ...{ inputSignature: undefined, generatedInputSignature: undefined },
    productionReview: sourceScriptWindowId ? createPendingVideoProductionReview(promptContext, Boolean(generateAudio), now) : undefined,
  }
}

/** The video begins with a frame of the one that the node showed until now. */
function continuesFromReplacedVideo(data: JsonRecord, version: LocalCanvasMediaVersion): boolean {
  const { predecessorWindowId, sourceVideoBlobHash } = toRecord(data.continuityIncomingReference)
  // If the reference holds node A with hash "a1", showing "b2" on A makes it outdated, while
  // showing "a1" keeps it, since the frame still comes from the video on display.
  return predecessorWindowId === version.windowId && sourceVideoBlobHash !== version.blobHash
}

/** A video of the board's shot is made with the board from now on. Any other node is answered as it is. */
export function bindGuideBoardToVideo(
  window: CanvasWindow,
  binding: GuideBoardBinding,
  scripts: ReadonlyMap<string, GeneratedScript>,
  motionBoardBlobHash: string,
  now: string,
): CanvasWindow {
  const { type, data } = window
  if (type !== 'video-generation' || !isOfShot(data, binding, scripts.get(String(binding.scriptWindowId)))) return window
  // The board's hash comes after the normalized policy, so it replaces an earlier board and leaves
  // the other choices alone.
  const referencePolicy = { ...normalizeReferencePolicy(data.referencePolicy), motionBoardBlobHash }
  // Writes the board's shot id and index over the video's own, so that both name the shot in the
  // same way even if they were matched through the script.
  const link = { sourceScriptShotId: binding.shotId, sourceScriptShotIndex: binding.shotIndex }
  return { ...window, data: setFields({ ...data, ...link, referencePolicy }), updatedAt: now }
}

function isOfShot(data: JsonRecord, binding: GuideBoardBinding, script: GeneratedScript | undefined): boolean {
  // A video without a script, of another script, or marked as having lost its shot never matches,
  // even if its shot id would.
  if (!data.sourceScriptWindowId || data.sourceScriptWindowId !== binding.scriptWindowId || data.sourceScriptShotMissing) return false
  if (data.sourceScriptShotId && data.sourceScriptShotId === binding.shotId) return true
  const shot = findScriptShot(script, binding.shotId, binding.shotIndex)
  // Two references that differ in text can still lead to one shot, so the found objects are
  // compared. The check for undefined is needed because two failed lookups would otherwise count
  // as equal.
  return shot !== undefined && shot === findScriptShot(script, data.sourceScriptShotId, data.sourceScriptShotIndex)
}
