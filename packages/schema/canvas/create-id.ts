import { createRandomUuid } from '../random-uuid'

/** A new id that begins with what it names, such as "window" or "connection". */
export function createId(kind: string): string {
  return `${kind}_${createRandomUuid()}`
}
