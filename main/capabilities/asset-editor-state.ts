import { readTaskStanding } from '#schema/canvas/generation-state/paid-result'
import type { ImageGenerationRequest } from '#schema/generation/media-requests'
import type { GenerationProgressEvent } from '#schema/generation/progress'
import type { GeneratedImageAsset } from '#schema/generation/results'
import { isOneOf, isRecord, type JsonRecord, toRecord, toText } from '#schema/record-reading'
import type { LocalStoreChange } from '#schema/records/local-store-change'
import { WORLD_ASSET_KINDS, type WorldAssetKind } from '#schema/records/world'
import { isMediaTaskId } from '../provider-keys'
import type { LocalStore } from '../store'
import { toStoredJson } from './stored-json'

export type AssetStore = Pick<LocalStore, 'worlds' | 'generatedWorldAssets' | 'tasks'>

interface AssetEditorTarget {
  worldId: string
  entityId: string
  kind: WorldAssetKind
}

const ASSET_LISTS = { character: 'characters', scene: 'scenes', prop: 'props' } as const

/** The stored generation state of a world's asset, as one run sees it: once a newer run has taken it over, nothing is written. */
export class AssetEditorState {
  readonly #store: AssetStore
  readonly #target: AssetEditorTarget
  readonly #request: ImageGenerationRequest

  /** Undefined for an image that isn't made for an asset in the asset editor. */
  static of(store: AssetStore, request: ImageGenerationRequest): AssetEditorState | undefined {
    const { worldId, entityId, kind } = toRecord(request.generationSource?.assetEditorTarget)
    const isTarget = typeof worldId === 'string' && typeof entityId === 'string' && isOneOf(WORLD_ASSET_KINDS, kind)
    return isTarget ? new AssetEditorState(store, { worldId, entityId, kind }, request) : undefined
  }

  private constructor(store: AssetStore, target: AssetEditorTarget, request: ImageGenerationRequest) {
    this.#store = store
    this.#target = target
    this.#request = request
  }

  isWorldPresent(): boolean {
    return this.#store.worlds.getWorld(this.#target.worldId) !== null
  }

  findAsset(): { name: string } | undefined {
    const { worldId, entityId, kind } = this.#target
    return this.#store.worlds.getWorld(worldId)?.[ASSET_LISTS[kind]].find(({ id }) => id === entityId)
  }

  /** Whether a deleted asset can be back. That is told of its whole World, and reading that at each edit of another asset would take long. */
  mayReturnWith({ scope, worldId, worldIds, entityId }: LocalStoreChange): boolean {
    const isOfWorld = worldId ? worldId === this.#target.worldId : !worldIds || worldIds.includes(this.#target.worldId)
    return scope === 'worlds' && isOfWorld && (entityId === undefined || entityId === this.#target.entityId)
  }

  /** The image that this run has already made. One that came while the World was in the recycle bin is known from its task alone. */
  savedResult(): GeneratedImageAsset | undefined {
    const { runId } = this.#request
    const { generationRunId, assetEditorResult } = this.#record()?.state ?? {}
    if (!runId || generationRunId !== runId) return undefined
    const result = isRecord(assetEditorResult)
      ? assetEditorResult
      : this.#store.tasks.getCompletedGenerationTaskOfRun('image', runId)?.result
    return result ? (result as unknown as GeneratedImageAsset) : undefined
  }

  /** The request that follows the run's task, when the provider has one that can be followed. */
  findResumption(): ImageGenerationRequest | undefined {
    const { generationTaskId, generationProvider } = this.#record()?.state ?? {}
    const request = this.#request
    // A run that was stopped forgets its task.
    const { providerTaskId } = (request.runId && this.#store.tasks.getSubmittedGenerationTaskOfRun(request.runId)) || {}
    const taskId = toText(generationTaskId) || toText(providerTaskId)
    if (taskId === '') return undefined
    if (request.generationMode === 'cloud' || generationProvider === 'cloud') {
      return { ...request, generationMode: 'cloud', cloudTaskId: taskId }
    }
    const isKept = generationProvider === 'kie' || isMediaTaskId(taskId)
    return isKept ? { ...request, generationMode: 'local_byok', resumeTaskId: taskId } : undefined
  }

  /** The user's own providers have the task's receipt written, and its id told, before they are asked for anything. */
  isSubmitted(): boolean {
    return this.findResumption() !== undefined && this.#record()?.state.generationStage !== 'submitting'
  }

  /** Whether the run's service has its task, and hasn't said that it failed or is gone. */
  isTaken(errorCode: string): boolean {
    return readTaskStanding({ ...this.#record()?.state, status: 'failed', generationErrorCode: errorCode }) === 'taken'
  }

  isQueued(): boolean {
    return this.#record()?.state.status === 'queued'
  }

  /** False when the run is superseded or stopped. */
  start(): boolean {
    if (this.#isStopped()) return false
    return this.#write({
      status: 'generating',
      startedAt: new Date().toISOString(),
      assetEditorRequest: this.#request,
      assetEditorResult: null,
      generationError: null,
      // A resumed run counts from the beginning, and the store drops a state whose count is lower than the stored one.
      generationPollAttempt: 0,
    })
  }

  recordProgress(event: GenerationProgressEvent): void {
    const { stage, taskId, provider, providerStatus, cancellationMode, refundableCredits, pollAttempt } = event
    this.#write({
      generationStage: stage,
      generationProviderStatus: providerStatus ?? (stage === 'submitted' ? stage : undefined),
      generationTaskId: taskId,
      generationProvider: provider,
      generationCancellationMode: cancellationMode,
      generationRefundableCredits: refundableCredits,
      generationPollAttempt: pollAttempt,
    })
  }

  /** Of a run that was stopped. */
  recordEnd(generationProviderStatus: string | undefined): void {
    if (generationProviderStatus) this.#write({ generationProviderStatus })
  }

  /** What comes after another run was ordered for the asset only joins its history. */
  attach(image: GeneratedImageAsset): void {
    // Saved first: if attaching fails, the next start tries again.
    const isCurrent = this.#write({ assetEditorResult: image })
    const { blobHash, mimeType, sizeBytes, imageUrl, generationSource } = image
    const asset = this.findAsset()
    if (!asset) throw new Error('Asset was deleted before generation completed.')
    const { runId, prompt } = this.#request
    this.#store.generatedWorldAssets.materializeGeneratedWorldAsset({
      ...this.#target,
      name: asset.name,
      reuseByName: false,
      updateIdentity: false,
      blobHash,
      mimeType,
      sizeBytes,
      generationSource: { ...generationSource, generationRunId: runId },
      imageVersion: { source: 'generated', basePrompt: null, generationPrompt: prompt, isCurrent },
    })
    this.#write({
      status: 'complete',
      generationStage: 'complete',
      generationError: null,
      completedAt: new Date().toISOString(),
      imageBlobHash: blobHash,
      imageUrl: imageUrl ?? null,
      generationSource,
    })
  }

  fail(generationError: string): void {
    this.#end({ status: 'failed', failedAt: new Date().toISOString(), generationError })
  }

  /** In place of a failure, when the task is followed again later. */
  waitForService(): void {
    this.#end({ generationStage: 'waiting_for_service' })
  }

  /** Never throws: the failure that the caller reports is the run's own. */
  #end(fields: JsonRecord): void {
    try {
      if (!this.#isStopped()) this.#write(fields)
    } catch (error) {
      console.warn('[asset-editor] The failure could not be recorded.', error)
    }
  }

  /** The user has stopped the run, and it has made no image that would have to be kept. */
  #isStopped(): boolean {
    const { generationRunId, status } = this.#record()?.state ?? {}
    return generationRunId === this.#request.runId && (status === 'idle' || status === 'complete') && !this.savedResult()
  }

  #record() {
    const { worldId, entityId, kind } = this.#target
    return this.#store.worlds
      .listWorldAssetGenerationStates(worldId)
      .find((record) => record.entityType === kind && record.entityId === entityId)
  }

  /** Absent fields keep their values. */
  #write(fields: JsonRecord): boolean {
    const { worldId, entityId, kind } = this.#target
    const { prompt, runId, generationMode = 'local_byok' } = this.#request
    const { state = {}, sourceProjectId = null, sourceWindowId = null } = this.#record() ?? {}
    if (state.generationRunId && state.generationRunId !== runId) return false
    this.#store.worlds.upsertWorldAssetGenerationState({
      worldId,
      entityType: kind,
      entityId,
      sourceProjectId,
      sourceWindowId,
      state: { ...state, ...toStoredJson(fields), prompt, generationRunId: runId, generationMode },
    })
    return true
  }
}
