import type { LocalStore } from '../../store'

/** By shot. Each conversation has a guard of its own around the store, but not around these. */
const toldByStore = new WeakMap<LocalStore['repositories'], Map<string, string>>()

/** Notes that an agent knows what the storyboard says of a shot now. */
export function noteToldText({ repositories }: LocalStore, shotId: string, text: string | undefined): void {
  const told = toldByStore.get(repositories) ?? new Map<string, string>()
  toldByStore.set(repositories, told)
  if (text === undefined) told.delete(shotId)
  else told.set(shotId, text)
}

/** It is long, and a model would be sent it again at every later step. */
export const isTold = ({ repositories }: LocalStore, shotId: string, text: string | undefined): boolean =>
  text !== undefined && toldByStore.get(repositories)?.get(shotId) === text
