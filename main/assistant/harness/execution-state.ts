import { cutText } from '#schema/record-reading'
import type { AssistantOperation } from '#schema/records/assistant-journal'
import { type LocalGenerationTask, tellTaskError } from '#schema/records/generation-task'
import type { AssistantJournal } from '../../db'
import type { LocalStore } from '../../store'
import { describeCosts } from './request-costs'
import type { StudioHarness } from './studio-harness'

/** So many still reach the model whole. */
const LISTED = { operations: 40, tasks: 25 }
const REQUEST_LENGTH = 300

/**
 * What a request has done and ordered, for a model that has to go on from there. A new request also learns of the one before, which a
 * restart may have cut off.
 */
export function describeExecution(harness: StudioHarness, store: LocalStore) {
  const { journal, state } = harness
  // First, since the run learns of further tasks by it.
  const current = harness.collectOperations()
  const { requestId, status, goal, limits, usage, repairPasses, taskIds } = harness.run()
  const earlier = state.messages.findLast(({ id, role, requestId: own }) => role === 'user' && (own ?? id) !== requestId)
  const before = earlier && journal.operations(earlier.requestId ?? earlier.id)
  return {
    run: { status, goal, limits, usage, repairPasses },
    ...describeWork(store, current, taskIds),
    localChanges: unfinishedChanges(journal, current),
    earlierRequest: earlier &&
      before && {
        text: cutText(earlier.text, REQUEST_LENGTH),
        ...describeWork(
          store,
          before,
          before.flatMap(({ id }) => store.tasks.getGenerationOperationTasks(id).map((task) => task.id)),
        ),
      },
    costs: describeCosts(harness, store),
    // What has never started is nothing to resolve, such as an order that the budget didn't cover.
    unresolvedAndDeclined: journal.boundaries().filter(({ status }) => status !== 'prepared'),
    evidencePolicy:
      'Task metadata is not a creative review. Frames only prove the sampled timestamps. Do not claim full motion, audio or lip-sync verification without corresponding observation.',
  }
}

/** Those of calls that never answered. The others are told by their operation. */
function unfinishedChanges(journal: AssistantJournal, operations: readonly AssistantOperation[]) {
  const open = operations.filter(({ status }) => status !== 'returned')
  const changes = open.length > 0 ? journal.domainEvidence(open[0]!.requestId) : []
  return changes.filter(({ operationId }) => open.some(({ id }) => id === operationId))
}

function describeWork(store: LocalStore, operations: readonly AssistantOperation[], taskIds: readonly string[]) {
  const tasks = taskIds.flatMap((id) => store.tasks.getGenerationTask(id) ?? [])
  return {
    operations: operations.slice(-LISTED.operations).map(({ id, tool, status, resultId, taskIds: ordered }) => ({
      id,
      tool,
      status: status === 'prepared' ? 'not_started' : status,
      evidenceId: resultId,
      ...(ordered.length > 0 && { taskIds: ordered }),
    })),
    tasks: tasks.slice(-LISTED.tasks).map(describeTask),
  }
}

/** How the request's generations have ended, in few words: a model can ask for more, but is sent this at every later step. */
export function describeOutcome(harness: StudioHarness, store: LocalStore) {
  const tasks = harness.run().taskIds.flatMap((id) => store.tasks.getGenerationTask(id) ?? [])
  const others = tasks.filter(({ status }) => status !== 'completed')
  // Such as one of another look, which the clips that show it are ordered with. The others have their places in the film.
  const loose = tasks.filter(({ status, kind, input, result }) => {
    return status === 'completed' && kind === 'image' && !input.shotId && !result?.savedWorldAsset
  })
  return {
    completed: tasks.length - others.length,
    others: others.map(describeTask),
    ...(loose.length > 0 && { pictures: loose.map(({ id, result }) => ({ id, blobHash: result?.blobHash })) }),
  }
}

function describeTask(task: LocalGenerationTask) {
  const { id, kind, status, result, input } = task
  const { shotId, canvasWindowId } = input
  return { id, kind, status, error: tellTaskError(task), blobHash: result?.blobHash, shotId, canvasWindowId }
}
