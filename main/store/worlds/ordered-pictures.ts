import { lookUpWorldAsset, listWorldEntities } from '#schema/canvas/world-assets/canonical-data'
import type { GeneratedImageAsset } from '#schema/generation/results'
import { toText } from '#schema/record-reading'
import type { LocalGenerationTask } from '#schema/records/generation-task'
import { readPicturedAsset } from '../canvas/pictured-assets'
import type { StoreCore } from '../store-core'
import type { GeneratedWorldAssets } from './generated-world-assets'
import type { Worlds } from './worlds'

type PictureOrder = Pick<LocalGenerationTask, 'kind' | 'input'>

/** Pictures that canvases have ordered for Worlds. The page that has ordered one gives it to its asset, unless it is gone by then. */
export class OrderedPictures {
  readonly #core: StoreCore
  readonly #worlds: Worlds
  readonly #assets: GeneratedWorldAssets

  constructor(core: StoreCore, worlds: Worlds, assets: GeneratedWorldAssets) {
    this.#core = core
    this.#worlds = worlds
    this.#assets = assets
  }

  /** Does what the page would have done, once. The order's canvas learns from the World that its run has ended. */
  bring(order: PictureOrder, image: Pick<GeneratedImageAsset, 'blobHash' | 'mimeType' | 'sizeBytes' | 'generationSource'>): void {
    const asset = readPicturedAsset(order)
    const world = asset && this.#worlds.getWorld(asset.worldId)
    const entity = world && listWorldEntities(world, asset.entityType).find(({ id }) => id === asset.entityId)
    const runId = toText(order.input.runId)
    if (!world || !entity || world.assetImageVersions.some(({ generationSource }) => generationSource.generationRunId === runId)) return
    const { worldId, entityType: kind, entityId } = asset
    const told = this.#core.repositories.worldAssetGenerationStates.get(worldId, kind, entityId)
    const isAwaited = told?.state.generationRunId === runId && told.state.status === 'generating'
    // The user has stopped that run, or has another picture made since.
    const isCurrent = isAwaited || !lookUpWorldAsset({ worldId, entityType: kind, entityId }, world)?.previewBlobHash
    const { blobHash, mimeType, sizeBytes } = image
    this.#core.writeTogether(() => {
      this.#assets.materializeGeneratedWorldAsset({
        ...{ worldId, kind, entityId, name: entity.name, reuseByName: false },
        ...{ blobHash, mimeType, sizeBytes, generationSource: { ...image.generationSource, generationRunId: runId } },
        imageVersion: { source: 'generated', generationPrompt: toText(order.input.prompt), isCurrent },
      })
      if (!isAwaited) return
      const state = { ...told.state, status: 'complete', generationStage: 'complete', completedAt: new Date().toISOString() }
      // Its project may be deleted by now.
      this.#worlds.upsertWorldAssetGenerationState({
        ...{ worldId, entityType: kind, entityId, sourceProjectId: null, sourceWindowId: null },
        state: { ...state, imageBlobHash: blobHash },
      })
    })
  }

  /** Those that had arrived when the program ended, and that their page hadn't given away yet. */
  bringMissed(): void {
    const { worldAssetGenerationStates, generationTasks } = this.#core.repositories
    for (const { id } of this.#worlds.listWorlds()) {
      for (const { state, sourceProjectId } of worldAssetGenerationStates.list(id)) {
        const runId = sourceProjectId && state.status === 'generating' ? toText(state.generationRunId) : ''
        const task = runId ? generationTasks.getCompletedByRunId('image', runId) : null
        try {
          if (task?.result) this.bring(task, task.result as unknown as GeneratedImageAsset)
        } catch (error) {
          console.error('[worlds] A picture could not be given to its World.', error)
        }
      }
    }
  }
}
