import { awaitsResult, isDesktopMcpGeneration } from '#schema/canvas/generation-state/index'
import { toText } from '#schema/record-reading'
import { findPictureOfUser } from '../../capabilities'
import { fingerprint } from '../../db'
import { generationOperation, type LocalStore } from '../../store'
import { refuseUnlessHeard } from '../canvas/orders-under-way'
import { toPlainJson } from '../lookups'
import type { PreparedImageGeneration } from './prepare-image'

interface PictureUnderWay {
  runId: string
  /** Of whom or what. Nothing for a picture that is no asset's. */
  name?: string
  isTheUsers: boolean
}

/** To be asked right before the items are queued: whoever asks between that and this finds nothing under way. */
export function assertNoPicturesUnderWay(store: LocalStore, items: readonly PreparedImageGeneration[], operationId?: string): void {
  const assetIds = items.flatMap(({ target }) => target?.asset?.entity.id ?? [])
  if (new Set(assetIds).size < assetIds.length) throw new Error("An image batch cannot order the same asset's picture twice.")
  // The rest of a batch that was cut off is ordered by the same operation.
  const operation = generationOperation()
  const own = operation ? store.tasks.getGenerationOperationTasks(operation.id).map(({ id }) => id) : []
  const underWay = items.flatMap((item) => findPictureUnderWay(store, item, operationId) ?? []).filter(({ runId }) => !own.includes(runId))
  refuseUnlessHeard(
    underWay.map(({ runId }) => runId),
    operationId,
    (unheard) => explain(underWay.filter(({ runId }) => unheard.includes(runId))),
  )
}

function findPictureUnderWay(
  store: LocalStore,
  item: PreparedImageGeneration,
  operationId: string | undefined,
): PictureUnderWay | undefined {
  const { worldId, asset, label: name } = item.target ?? {}
  if (worldId && asset) {
    const run = store.worlds
      .listWorldAssetPictureRuns(worldId)
      .find(({ entityId, entityType }) => entityId === asset.entity.id && entityType === asset.kind)
    if (run && awaitsResult(run.state))
      return { runId: toText(run.state.generationRunId), name, isTheUsers: !isDesktopMcpGeneration(run.state) }
    const runId = toText(findPictureOfUser(store, asset.entity.id)?.generationRunId)
    // The World hears of the end first.
    return runId && runId !== run?.state.generationRunId ? { runId, name, isTheUsers: true } : undefined
  }
  // An id of its own says that the same words are to give another picture.
  if (operationId !== undefined) return undefined
  const order = describeOrder({ ...item.input, projectId: item.canvasTarget?.projectId })
  const task = store.tasks.listOpenGenerationTasks().find(({ kind, input }) => kind === 'image' && describeOrder(input) === order)
  return task && { runId: task.id, isTheUsers: false }
}

/** A picture without a node of its own gets a new one each time. */
function describeOrder(input: object): string {
  const { canvasWindowId: _node, remoteCommandId: _command, ...order } = toPlainJson(input)
  return fingerprint(order)
}

function explain(runs: readonly PictureUnderWay[]): string {
  const tell = (isTheUsers: boolean, text: (names: string, ids: string) => string) => {
    const told = runs.filter((run) => run.isTheUsers === isTheUsers)
    const names = told.map(({ name }) => (name ? `the picture of ${name}` : 'this picture')).join(', ')
    return told.length > 0 ? [text(names, told.map(({ runId }) => runId).join(', '))] : []
  }
  return [
    ...tell(false, (names, ids) => `An agent is already having ${names} made, by task ${ids}. Follow it with get_generation_tasks.`),
    ...tell(true, (names) => `The user is already having ${names} made in the studio. get_world shows it once it is there.`),
  ].join(' ')
}
