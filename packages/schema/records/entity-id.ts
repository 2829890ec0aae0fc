import { createRandomUuid } from '../random-uuid'

/** The id of a new record of the store. It begins with what it names. */
export function createEntityId(prefix: string): string {
  return `${prefix}_${createRandomUuid().replaceAll('-', '').slice(0, 16)}`
}
