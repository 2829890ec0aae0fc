import { findContinuityPredecessor, findSameRun, type VideoRun } from '#schema/canvas/generation-run/index'
import { toRecord, toText } from '#schema/record-reading'
import { localStore } from '../../library/local-store'
import type { CanvasEditor } from '../../workbench/editor/canvas-editor'
import { patchRun } from '../run-writes'

/** Gives a shot the last frame of the one that it continues. Rejects when there is none to be had. */
export async function prepareSelectiveContinuityReference(editor: CanvasEditor, run: VideoRun): Promise<void> {
  const { continuityIncomingReference, continuityPredecessorShotId: predecessorShotId, generationContract } = run.state
  const predecessor = findContinuityPredecessor(run.state, editor.documentRef.current)
  if (!predecessor) throw new Error('[GENERATION_CONTINUITY_SOURCE_MISSING] The previous shot required for continuity is missing.')
  const { status, videoBlobHash } = predecessor.data
  if (status !== 'complete' || !videoBlobHash) {
    throw new Error('[GENERATION_CONTINUITY_SOURCE_MISSING] The previous shot did not produce a stored video for continuity.')
  }
  if (continuityIncomingReference?.sourceVideoBlobHash === videoBlobHash) return
  const store = localStore()
  if (!store) throw new Error('The local continuity-frame extractor is unavailable.')

  const predecessorWindowId = predecessor.id
  const { blobHash, sizeBytes } = await store.extractVideoLastFrame({ videoBlobHash, predecessorWindowId, predecessorShotId })
  if (findSameRun(editor.documentRef.current, run)?.state.status !== 'queued') return
  const { anchorId } = toRecord(toRecord(generationContract?.transition).incoming)
  patchRun(editor, run, {
    continuityIncomingReference: {
      ...{ blobHash, sizeBytes, predecessorWindowId, sourceVideoBlobHash: videoBlobHash },
      referenceName: toText(anchorId) || `previous-last-frame:${predecessorShotId || predecessorWindowId}`,
      mimeType: 'image/png',
      extractedAt: new Date().toISOString(),
    },
  })
}
