/** The ids under which another order was refused, by the run that was under way. */
const refusedOrders = new Map<string, Set<string | undefined>>()

/**
 * Whoever orders what is being made already would pay for it twice. An id of its own tells that another one is wanted only once the
 * caller has heard of the first: a later conversation gives its orders new ids, too.
 */
export function refuseUnlessHeard(
  runIds: readonly string[],
  operationId: string | undefined,
  explain: (runIds: readonly string[]) => string,
): void {
  const unheard = runIds.filter((runId) => operationId === undefined || (refusedOrders.get(runId)?.has(operationId) ?? true))
  if (unheard.length === 0) return
  for (const runId of unheard) refusedOrders.set(runId, new Set(refusedOrders.get(runId)).add(operationId))
  throw new Error(
    `${explain(unheard)} Nothing was ordered now. Only if another one is wanted, submit again with a new operationId: that is charged as well.`,
  )
}
