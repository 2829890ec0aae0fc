import type { LocalStore } from '../../store'
import type { ProductionServices } from '../production-services'

/** The assistant has a guard of its own around the store for each conversation. All agents from outside share one. */
type Agent = Pick<ProductionServices, 'localStore' | 'agentId'>

/** By agent and shot. */
const toldByStore = new WeakMap<LocalStore, Map<string, string>>()

/** Notes that an agent knows what the storyboard says of a shot now. */
export function noteToldText({ localStore, agentId }: Agent, shotId: string, text: string | undefined): void {
  const told = toldByStore.get(localStore) ?? new Map<string, string>()
  toldByStore.set(localStore, told)
  if (text === undefined) told.delete(keyOf(agentId, shotId))
  else told.set(keyOf(agentId, shotId), text)
}

/** It is long, and a model would be sent it again at every later step. */
export const isTold = ({ localStore, agentId }: Agent, shotId: string, text: string | undefined): boolean =>
  text !== undefined && toldByStore.get(localStore)?.get(keyOf(agentId, shotId)) === text

const keyOf = (agentId = '', shotId: string) => `${agentId} ${shotId}`
