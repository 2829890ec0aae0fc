import type { LocalGenerationTask } from '#schema/records/generation-task'
import { fingerprint } from '../../db'
import { generationOperation, type LocalStore, OPERATION_CONFLICT, withGenerationOperation } from '../../store'

interface InFlight {
  inputHash: string
  tasks: Promise<LocalGenerationTask[]>
}

const inFlightByStore = new WeakMap<LocalStore, Map<string, InFlight>>()

/**
 * Submits once for one operation id: a retry, also after a restart, gets the tasks of the first time and pays for none.
 * `submit` calls `assertActor` before it writes.
 */
export async function submitIdempotently(
  store: LocalStore,
  tool: string,
  { operationId, ...input }: { operationId?: string },
  submit: (assertActor: () => void) => Promise<LocalGenerationTask[]>,
): Promise<LocalGenerationTask[]> {
  const { userId } = store.getAccessContext()
  const assertActor = () => {
    if (store.getAccessContext().userId !== userId) throw new Error('AGENT_ACCESS_CHANGED')
  }
  // The assistant has given the call an identity of its own.
  if (generationOperation() || !operationId) return submit(assertActor)

  const inputHash = fingerprint({ tool, input })
  const key = JSON.stringify([userId, operationId])
  const inFlight = inFlightByStore.get(store) ?? new Map<string, InFlight>()
  inFlightByStore.set(store, inFlight)
  const running = inFlight.get(key)
  if (running) {
    if (running.inputHash !== inputHash) throw new Error(OPERATION_CONFLICT)
    const tasks = await running.tasks
    assertActor()
    return tasks
  }
  const recorded = store.tasks.getGenerationOperationTasks(operationId, inputHash)
  if (recorded.length > 0) return recorded

  const tasks = withGenerationOperation({ id: operationId, inputHash, ordinal: 0 }, () => submit(assertActor))
  inFlight.set(key, { inputHash, tasks })
  return tasks.finally(() => inFlight.delete(key))
}
