import { isEqual } from '#schema/is-equal'
import { toList } from '#schema/record-reading'
import type { StoreCore } from './store-core'

const settingKey = (ownerId: string) => `untold_replacements.v1:${ownerId}`

/** What others have replaced in a project or world waits here until its user has heard of it. */
export function addUntoldReplacements({ repositories: { settings } }: StoreCore, ownerId: string, found: readonly object[]): void {
  if (found.length === 0) return
  const waiting = toList(settings.getJson(settingKey(ownerId)))
  settings.setJson(settingKey(ownerId), [...waiting.filter((known) => !found.some((one) => isEqual(one, known))), ...found])
}

/** Answers each only once. */
export function takeUntoldReplacements<Replacement>({ repositories: { settings } }: StoreCore, ownerId: string): Replacement[] {
  const waiting = toList(settings.getJson(settingKey(ownerId)))
  if (waiting.length > 0) settings.delete(settingKey(ownerId))
  return waiting as Replacement[]
}
