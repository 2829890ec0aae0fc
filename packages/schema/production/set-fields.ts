/** The record without the keys that have no value, so that it can be stored and compared as it is. */
export function setFields<T extends object>(record: T): T {
  return Object.fromEntries(Object.entries(record).filter(([, value]) => value !== undefined)) as T
}
