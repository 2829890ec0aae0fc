import {
  canResumeWithoutPaying,
  createRecoveryPatch,
  describeRun,
  findSameRun,
  type ImageRun,
  type MediaRun,
  readVersionResult,
} from '#schema/canvas/generation-run/index'
import {
  claimReconnectRecovery,
  createAssetMaterializationRetryPatch,
  hasPendingAssetMaterialization,
  isEndOfTaskStatus,
  isGenerationRunning,
  restoreGeneratedImageAsset,
} from '#schema/canvas/generation-state/index'
import type { LocalCanvasMediaVersion } from '#schema/records/canvas-media-version'
import { localStore } from '../library/local-store'
import type { CanvasEditor } from '../workbench/editor/canvas-editor'
import { completeImageRun, finishImageRun } from './image/image-result'
import { fetchImage } from './image/image-run'
import { completeFromWorld } from './image/world-save'
import { isCloudAllowed } from './queue-state'
import { patchRun, refuseRun, type RunPatch } from './run-writes'
import { completeVideoRun, fetchVideo } from './video/video-run'

/** How often a run that the main process works on without us is asked about. */
const LIVE_RUN_PAUSE_MS = 2000

const pauseForLiveRun = () => new Promise((resolve) => setTimeout(resolve, LIVE_RUN_PAUSE_MS))

interface Runner {
  review: () => void
  execute: (run: MediaRun, work: () => Promise<void>) => void
}

/** Brings runs that nobody here executes to an end: after a restart, a reload, a lost connection or an undone deletion. It never buys. */
export function createGenerationRecovery(editor: CanvasEditor, { review, execute }: Runner) {
  const reconnection = { epoch: navigator.onLine ? 1 : 0, at: new Date().toISOString() }
  const reconnectAttempts = new Map<string, number>()
  const attemptedSaves = new Set<string>()
  const examinedLegacyFailures = new Set<string>()
  const beingAsked = new Set<string>()
  const interruptedText = () => editor.get().t('canvas.prompt.errors.generationInterrupted')

  function examine(run: MediaRun) {
    const { state, key } = run
    if (state.status === 'idle' || state.status === 'queued') return
    if (!isGenerationRunning(state) && hasPendingAssetMaterialization(state)) return retrySave(run)
    if (state.status === 'complete') return
    if (state.status === 'generating' && run.kind === 'image' && (completeFromWorld(editor, run) || finishStoredImage(run))) return
    if (beingAsked.has(key) || (state.generationMode === 'cloud' && !isCloudAllowed(editor))) return
    if (state.status === 'generating' || claimLegacyFailure(run) || claimReconnectRecovery(state, key, reconnection, reconnectAttempts)) {
      void recover(run)
    }
  }

  /** Whoever stopped waiting was told that the result comes by itself, and may have reloaded the page or closed the program since. */
  async function followStopped(run: MediaRun) {
    const { status, generationRunId, generationProviderStatus } = run.state
    if (!generationRunId || isEndOfTaskStatus(generationProviderStatus)) return
    if (status === 'complete' && (await findVersion(run))) return
    const isHere = (await askIsAlive(run)) || (await findCompletion(run)) !== undefined
    const generationTaskId = isHere ? undefined : await findUnstoredTaskId(run)
    if (!isHere && !generationTaskId) return
    if (!editor.isOpen() || findSameRun(editor.documentRef.current, run)?.state.status !== status) return
    execute(run, async () => {
      while (editor.isOpen() && (await askIsAlive(run))) await pauseForLiveRun()
      if (!editor.isOpen()) return
      const complete = await findCompletion(run)
      if (complete) await complete()
      else if (generationTaskId) await fetchResult(run, { ...createRecoveryPatch(run), generationTaskId })
    })
  }

  /** Whatever the node shows meanwhile. */
  async function fetchResult(run: MediaRun, resumption: RunPatch) {
    if (run.kind === 'video') await fetchVideo(editor, { ...run, state: { ...run.state, ...resumption } })
    else await fetchImage(editor, { ...run, state: { ...run.state, ...resumption } })
  }

  /** The end of the program can keep the canvas from storing that a queued run had begun. It may be paid for. */
  async function takeUpSent(queued: MediaRun) {
    const wasSent = await window.tovan?.capabilities.wasGenerationRunSent(queued.runId).catch(() => false)
    const run = wasSent && editor.isOpen() ? findSameRun(editor.documentRef.current, queued) : undefined
    if (run?.state.status === 'queued') patchRun(editor, run, { status: 'generating', startedAt: run.state.queuedAt })
  }

  function retrySave(run: MediaRun) {
    const saveKey = `${run.node.id}:${run.runId}:${run.kind === 'image' ? run.state.imageBlobHash : ''}`
    if (attemptedSaves.has(saveKey)) return
    attemptedSaves.add(saveKey)
    patchRun(editor, run, createAssetMaterializationRetryPatch(run.state))
  }

  /** The image has arrived, and only what follows was cut off. */
  function finishStoredImage(run: ImageRun): boolean {
    const isSaving = hasPendingAssetMaterialization(run.state) && run.state.generationStage === 'storing'
    const image = (isSaving || run.state.generationStage === 'complete') && restoreGeneratedImageAsset(run.state)
    if (!image) return false
    execute(run, () =>
      isSaving ? completeImageRun(editor, run, image) : finishImageRun(editor, run, { ...image, generationSource: describeRun(run) }),
    )
    return true
  }

  /** Earlier versions gave up videos that could have been fetched. */
  function claimLegacyFailure(run: MediaRun): boolean {
    const { kind, key, state } = run
    const isLegacy = kind === 'video' && state.generationError === interruptedText() && !state.generationErrorCode
    if (!isLegacy || examinedLegacyFailures.has(key) || !canResumeWithoutPaying(run)) return false
    examinedLegacyFailures.add(key)
    return true
  }

  async function recover(asked: MediaRun) {
    beingAsked.add(asked.key)
    const isAlive = await askIsAlive(asked)
    const complete = isAlive ? undefined : await findCompletion(asked)
    const unstoredTaskId = complete ? undefined : await findUnstoredTaskId(asked)
    const wasNeverSent = !isAlive && (await window.tovan?.capabilities.wasGenerationRunNeverSent(asked.runId).catch(() => false))
    const run = editor.isOpen() ? findSameRun(editor.documentRef.current, asked) : undefined
    // What was reported meanwhile may have changed the case.
    if (run && run.state.status === asked.state.status && run.state.generationStage === asked.state.generationStage) {
      if (complete) execute(run, complete)
      // Asking for a live run joins it, which brings its whole result here.
      else if (canResumeWithoutPaying(run)) patchRun(editor, run, createRecoveryPatch(run))
      else if (unstoredTaskId) patchRun(editor, run, { ...createRecoveryPatch(run), generationTaskId: unstoredTaskId })
      else if (isAlive) await pauseForLiveRun()
      else if (run.state.status === 'generating') giveUp(run, wasNeverSent === true)
    }
    beingAsked.delete(asked.key)
    review()
  }

  /** The cloud's tasks and receipts are recorded before anything is submitted. Without one, only the user's own provider may have it. */
  function giveUp(run: MediaRun, wasNeverSent: boolean) {
    if (run.state.generationMode === 'cloud' || wasNeverSent) return refuseRun(editor, run, interruptedText())
    const generationError = editor.get().t('canvas.prompt.errors.providerSubmissionUnknown')
    refuseRun(editor, run, generationError, 'PROVIDER_SUBMISSION_UNKNOWN')
  }

  async function askIsAlive({ kind, runId }: MediaRun): Promise<boolean> {
    const answer = window.tovan?.capabilities[kind === 'image' ? 'hasImageGenerationRun' : 'hasVideoGenerationRun'](runId)
    return (await answer?.catch(() => false)) ?? false
  }

  /** The result of a run that has ended unseen: a page that was left records a version, and of one that was reloaded the receipt stays. */
  async function findCompletion(run: MediaRun): Promise<(() => Promise<void>) | undefined> {
    const version = await findVersion(run)
    if (version) return () => completeFromVersion(run, version)
    const capabilities = window.tovan?.capabilities
    if (run.kind === 'video') {
      const video = await capabilities?.getVideoGenerationResult(run.runId).catch(() => null)
      return video ? () => completeVideoRun(editor, run, video) : undefined
    }
    const image = await capabilities?.getImageGenerationResult(run.runId).catch(() => null)
    return image ? () => finishImageRun(editor, run, image) : undefined
  }

  /** The main process records a task at once; the canvas hears of it and saves it some moments later. */
  async function findUnstoredTaskId({ runId, state }: MediaRun) {
    return state.generationTaskId ? undefined : window.tovan?.capabilities.getGenerationRunTaskId(runId).catch(() => null)
  }

  async function findVersion({ node, runId }: MediaRun) {
    const versions = localStore()?.listCanvasMediaVersions(editor.get().project.id, node.id)
    return (await versions?.catch(() => []))?.find(({ generationRunId }) => generationRunId === runId)
  }

  async function completeFromVersion(run: MediaRun, version: LocalCanvasMediaVersion) {
    const { url, ...result } = readVersionResult(version)
    if (run.kind === 'video') return completeVideoRun(editor, run, { ...result, videoUrl: url })
    const { blobHash: imageBlobHash, generationSource } = result
    const image = restoreGeneratedImageAsset({ ...run.state, imageBlobHash, imageUrl: url, generationSource })
    if (image) await completeImageRun(editor, run, { ...image, ...result })
  }

  return {
    examine,
    followStopped,
    takeUpSent,
    /** Such a run may go on at its provider. */
    isAsking: (key: string) => beingAsked.has(key),
    reconnect: () => {
      Object.assign(reconnection, { epoch: reconnection.epoch + 1, at: new Date().toISOString() })
      review()
    },
  }
}
