import { createRandomUuid } from '../random-uuid'

/** The id of a new record of the store. It begins with what it names. */
export function createEntityId(prefix: string): string {
  return `${prefix}_${createRandomUuid().replaceAll('-', '').slice(0, 16)}`
}

const MAX_ID_LENGTH = 200

/** Ids name files and folders, so one that comes from outside has to be a single, ordinary part of a path. */
export function isSafeEntityId(id: string): boolean {
  return id.length <= MAX_ID_LENGTH && /[^.\s]/u.test(id) && !/[/\\\p{Cc}]/u.test(id)
}
